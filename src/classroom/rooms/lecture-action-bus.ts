import type { Transferable, Unsubscribe } from '../../shell/types';
import { IpcLectureUpdateChannel, type LectureUpdateMessage } from '../../vocabulary';
import type { MainWindow } from './main-window';

type RoomWindow = Pick<MainWindow, 'onMainMessage' | 'send2RoomRenderer'>;
type PageListener = (message: LectureUpdateMessage) => void;

/** Carries notices between the services of a running class and its room page. Outside a class it is silent. */
export class LectureActionBus {
  private window: RoomWindow | undefined;
  private listeners: PageListener[] = [];
  private unsubscribe: Unsubscribe = () => {};

  _bootstrap(window: RoomWindow): void {
    this._stop();
    this.window = window;
    this.unsubscribe = window.onMainMessage((name, message) => {
      if (name !== IpcLectureUpdateChannel.RENDERTOMAIN) return;
      for (const listener of this.listeners) listener(message as unknown as LectureUpdateMessage);
    });
  }

  dispatchToRenderer({ event, data }: LectureUpdateMessage): void {
    this.window?.send2RoomRenderer(IpcLectureUpdateChannel.MAINTORENDER, {
      event,
      data: data as Transferable,
    });
  }

  /** Listeners are forgotten when the class ends. */
  listenRendererAction(listener: PageListener): void {
    this.listeners.push(listener);
  }

  _stop(): void {
    this.unsubscribe();
    this.unsubscribe = () => {};
    this.window = undefined;
    this.listeners = [];
  }
}

export const lectureActionBus = new LectureActionBus();
