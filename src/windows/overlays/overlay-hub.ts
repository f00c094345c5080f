import { bvDialogEvent } from '../../base/events/event-bus';
import { UIHubLog } from '../../base/log/logger';
import type { Rectangle, View, Window } from '../../shell/types';
import { RegisterOtherBrowserViewType } from '../../vocabulary';
import { BVM_EVENTS } from '../room/browser-view-extension';
import type { BrowserViewManager } from '../room/browser-view-manager';

export const UITYPE = { DIALOG: 'DIALOG', TOAST: 'TOAST' } as const;
export type OverlayKind = keyof typeof UITYPE;

/** The classroom window as a page's request brings it along; there is none outside a class. */
export interface RoomWindow {
  currentWindow?: Window | null;
  browserViewManager?: BrowserViewManager | null;
}

interface Entry {
  name: string;
  /** Puts the overlay on top of its window again. */
  reload: () => void;
}

const OVERLAY_Z_INDEX = 900;

/** Makes dialogs and toasts known to the room's view manager, and raises them whenever its layers change. */
export class OverlayHub {
  private readonly entries = new Map<number, Entry>();
  private manager: BrowserViewManager | undefined;

  create(
    room: RoomWindow | undefined,
    view: View,
    kind: OverlayKind,
    bounds: Rectangle,
    reload: () => void,
  ): void {
    const name = `${kind}_${view.id}`;
    this.manager ??= room?.browserViewManager ?? undefined;
    if (!this.manager) return;
    try {
      this.manager.registerOtherBrowserView(RegisterOtherBrowserViewType.ADD, {
        id: view.id,
        name,
        bounding: bounds,
        zIndex: OVERLAY_Z_INDEX,
        url: view.page.url,
      });
      bvDialogEvent.on(BVM_EVENTS.TOP_LEVEL_CHANGE, this.reloadUI);
      bvDialogEvent.on(BVM_EVENTS.DESTROY, this.unBindEvent);
      this.entries.set(view.id, { name, reload });
      UIHubLog.info(`ui create ${name}`);
    } catch (error) {
      UIHubLog.error(`ui register error ${(error as Error).message}`);
    }
  }

  destroy(id: number, error?: Error): void {
    this.manager?.registerOtherBrowserView(RegisterOtherBrowserViewType.DESTORY, { id });
    UIHubLog.info(`ui destroy ${this.entries.get(id)?.name}`);
    if (error) UIHubLog.error(`ui destroy error ${error.message}`);
    this.entries.delete(id);
  }

  /** Oldest first, so that the newest ends on top. */
  readonly reloadUI = (): void => {
    for (const { name, reload } of this.entries.values()) {
      try {
        reload();
        UIHubLog.info(`ui重载成功 ${name}`);
      } catch (error) {
        UIHubLog.error(`ui重载异常 ${(error as Error).message}`);
      }
    }
  };

  /** The room is closing: the next overlay belongs to the next room. */
  readonly unBindEvent = (): void => {
    this.manager = undefined;
    UIHubLog.info('注销注册事件');
  };
}

export const overlayHub = new OverlayHub();
