import { bvDialogEvent } from '../../base/events/event-bus';
import { UIHubLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import type { View, Window } from '../../shell/types';
import { RegisterOtherBrowserViewType } from '../../vocabulary';
import { BVM_EVENTS } from '../room/browser-view-extension';
import type { BrowserViewManager } from '../room/browser-view-manager';

export const UITYPE = { DIALOG: 'DIALOG', TOAST: 'TOAST' } as const;
export type OverlayKind = keyof typeof UITYPE;

/** The classroom window that a page's request comes with. Outside a class there is none. */
export interface RoomWindow {
  currentWindow?: Window | null;
  browserViewManager?: BrowserViewManager | null;
}

const OVERLAY_Z_INDEX = 900;

/** Makes dialogs and toasts known to the room's view manager, which lists them to its pages. */
export class OverlayHub {
  private readonly names = new Map<number, string>();
  private manager: BrowserViewManager | undefined;

  create(room: RoomWindow | undefined, view: View, kind: OverlayKind): void {
    const name = `${kind}_${view.id}`;
    this.manager ??= room?.browserViewManager ?? undefined;
    if (!this.manager) return;
    try {
      this.manager.registerOtherBrowserView(RegisterOtherBrowserViewType.ADD, {
        id: view.id,
        name,
        bounding: view.getBounds(),
        zIndex: OVERLAY_Z_INDEX,
        url: view.page.url,
      });
      bvDialogEvent.on(BVM_EVENTS.DESTROY, this.unBindEvent);
      this.names.set(view.id, name);
      UIHubLog.info(`ui create ${name}`);
    } catch (error) {
      UIHubLog.error(`ui register error ${messageOf(error)}`);
    }
  }

  destroy(id: number, error?: Error): void {
    this.manager?.registerOtherBrowserView(RegisterOtherBrowserViewType.DESTORY, { id });
    UIHubLog.info(`ui destroy ${this.names.get(id)}`);
    if (error) UIHubLog.error(`ui destroy error ${error.message}`);
    this.names.delete(id);
  }

  /** The room is closing: the next overlay belongs to the next room. */
  readonly unBindEvent = (): void => {
    this.manager = undefined;
    UIHubLog.info('注销注册事件');
  };
}

export const overlayHub = new OverlayHub();
