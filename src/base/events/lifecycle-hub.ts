import type { Page, ProcessGoneDetails, QuitEvent } from '../../shell/types';
import { type IAPPStageEnum, IAppGlobalEventEnumV2, type IUpdateStatus } from '../../vocabulary';
import { PcStageLog } from '../log/logger';
import { appGlobalEvent } from './event-bus';

export { IAppGlobalEventEnumV2 };

/** Arguments of the events. Events that are not listed here have none. */
interface Payloads {
  APP_BEFORE_QUIT: [event: QuitEvent];
  APP_WILL_QUIT: [event: QuitEvent];
  CHILD_PROCESS_GONE: [details: ProcessGoneDetails];
  RENDER_PROCESS_GONE: [page: Page, details: ProcessGoneDetails];
  APP_CERTIFICATE_ERROR: [
    page: Page | null,
    url: string,
    error: string,
    answer: (isTrusted: boolean) => void,
  ];
  APP_LOCK_SCREEN: [locked: true];
  APP_UNLOCK_SCREEN: [unlocked: true];
  APP_SUSPEND: [suspended: true];
  APP_RESUME: [resumed: true];
  LOGIN: [user: { uid: string | number }];
  /** True from the home page's exit action, the exit code from the shell. Listeners may be called with both in turn. */
  APP_QUIT: [cause: true | number];
  APP_UPDATE: [update: { type: IUpdateStatus }];
  CATCH_ERROR_METHOD: [failure: { method: string; message: string }];
  STAGE_CHANGED: [stage: IAPPStageEnum];
  APP_REENTER_ROOM: [request: { doClose?: boolean }];
}
export type LifecycleEvents = {
  [E in IAppGlobalEventEnumV2]: E extends keyof Payloads ? Payloads[E] : [];
};
export type LifecycleListener<E extends IAppGlobalEventEnumV2> = (...payload: LifecycleEvents[E]) => void;

/**
 * The process-wide hub for events in the client's life: start, sign-in, classes, crashes, quit. Listeners are called
 * synchronously, in the order they were added. If one throws, that is logged and the listeners after it are not called.
 */
export class APPGlobalEventHub {
  private static instance: APPGlobalEventHub | undefined;

  static getInstance(): APPGlobalEventHub {
    APPGlobalEventHub.instance ??= new APPGlobalEventHub();
    return APPGlobalEventHub.instance;
  }

  emit<E extends IAppGlobalEventEnumV2>(event: E, ...payload: LifecycleEvents[E]): void {
    PcStageLog.info('全局事件广播: ', event);
    appGlobalEvent.emit(event, ...payload);
  }

  /** ":once" after the event's name subscribes for one call. */
  on<E extends IAppGlobalEventEnumV2>(event: E | `${E}:once`, listener: LifecycleListener<E>): void {
    PcStageLog.debug('全局事件监听: ', event);
    const name = event.replace(':once', '') as E;
    if (name === event) appGlobalEvent.on(name, listener);
    else appGlobalEvent.once(name, listener);
  }

  once<E extends IAppGlobalEventEnumV2>(event: E, listener: LifecycleListener<E>): void {
    PcStageLog.debug('全局事件一次性监听: ', event);
    appGlobalEvent.once(event, listener);
  }

  off<E extends IAppGlobalEventEnumV2>(event: E, listener: LifecycleListener<E>): void {
    PcStageLog.debug('全局事件移除监听: ', event);
    appGlobalEvent.off(event, listener);
  }
}

export const globalEventHub = APPGlobalEventHub.getInstance();
