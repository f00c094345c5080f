/** Events that the app sends to the page, under the app's own names. */
import { Events } from '../../src/vocabulary/emitter';
import { isIPad, isIPhone, isMobile } from '../native/device';
import { page } from '../native/page';

export const keySet = {
  VIEW_LAYOUT: 'viewLayout',
  NATIVE_EXIT: 'nativeExit',
  UPDATE_DATA: 'updateData',
  VOLUMN_MONITORING: 'volumnMonitoring',
  GET_WAVETIME: 'getWavetime',
  RESULT_CALLBACK: 'resultCallback',
  APP_WILL_BECOME_ACTIVE: 'appWillBecomeActive',
  APP_DID_BECOME_ACTIVE: 'appDidBecomeActive',
  APP_ON_PAUSE: 'appOnPause',
  APP_WILL_RESIGN_ACTIVE: 'appWillResignActive',
  APP_PAGE_DISTORY: 'liveVcDidDisappeared',
  VISIT_KEYBOARD: 'visitKeyboard',
  LIVE_COURSE_ANSWER_RESULT: 'liveCourseAnswerResult',
  UPDATE_REFRESH: 'update_refresh',
  ORDER_LIST_PAGE_REFRESH: 'orderListPageRefresh',
  METHOD_NOT_FOUND: 'MethodNotFound',
} as const;

export const customKeySet = {
  PAGE_ENTER: 'PAGE_ENTER',
  PAGE_LEAVE: 'PAGE_LEAVE',
  PAGE_DESTORY: 'PAGE_DESTORY',
} as const;

// biome-ignore lint/suspicious/noExplicitAny: every event has its own data
type Listener = (...data: any[]) => void;
interface EventSource {
  /** True on isolated pages. */
  openContextBridge?: boolean;
  addEventListener(name: string, listener: Listener): void;
}

const events = new Events<Record<string, unknown[]>>();

export const HybridEventBus = {
  listen(name: string, handler: Listener): void {
    events.on(name, handler);
    console.log('listen:', name, events);
  },
  /** Calls the listeners of this event. Returns false if there are none. */
  trigger(name: string, ...data: unknown[]): false | undefined {
    console.log('trigger:', name, events);
    return events.emit(name, ...data) ? undefined : false;
  },
  remove(name: string, handler?: Listener): false | undefined {
    console.log('remove:', name);
    if (!events.has(name)) return false;
    if (handler) events.off(name, handler);
    return undefined;
  },
};

const createSubscriber =
  (...names: string[]) =>
  (handler: Listener) => {
    for (const name of names) HybridEventBus.listen(name, handler);
    return {
      remove() {
        for (const name of names) HybridEventBus.remove(name, handler);
      },
    };
  };

export const listenNativeExit = createSubscriber(keySet.NATIVE_EXIT);
export const listenUpdateData = createSubscriber(keySet.UPDATE_DATA);
export const listenVolumnMonitoring = createSubscriber(keySet.VOLUMN_MONITORING);
export const listenGetWavetime = createSubscriber(keySet.GET_WAVETIME);
export const listenResultCallback = createSubscriber(keySet.RESULT_CALLBACK);
export const listenLiveCourseAnswerResult = createSubscriber(keySet.LIVE_COURSE_ANSWER_RESULT);
export const listenUpdateRefresh = createSubscriber(keySet.UPDATE_REFRESH);
export const listenVisitKeyboard = createSubscriber(keySet.VIEW_LAYOUT, keySet.VISIT_KEYBOARD);
export const listenPageEnter = createSubscriber(customKeySet.PAGE_ENTER);
export const listenPageLeave = createSubscriber(customKeySet.PAGE_LEAVE);
export const listenPageDestory = createSubscriber(customKeySet.PAGE_DESTORY);

/**
 * Listeners that pass the client's events on to the bus: one for each event name, however many handlers it has. They
 * stay for good: an isolated page that removes one listener loses all others of that name, too.
 */
const forwarders = new Map<string, Listener>();

/** Calls `handler` at each event of this name. With `isLocal` only the page itself triggers it, not the app. */
export function on(name: string, handler: Listener, isLocal = false): void {
  if (!name || typeof handler !== 'function') return;
  HybridEventBus.listen(name, handler);
  if (isLocal) return;
  const forward = forwarders.get(name) ?? ((data: unknown) => void HybridEventBus.trigger(name, data));
  const client = page.DacetClient as EventSource | undefined;
  if (isMobile) page[name] = forward;
  // An isolated page may have lost the forwarder, and doesn't add the same listener twice.
  else if (client && (client.openContextBridge || !forwarders.has(name))) {
    forwarders.set(name, forward);
    client.addEventListener(name, forward);
  }
}

/** Removes a handler of `on`. On a phone the app's events of this name then no longer reach other handlers either. */
export function off(name: string, handler: Listener, isLocal = false): void {
  if (!name || typeof handler !== 'function') return;
  HybridEventBus.remove(name, handler);
  if (isMobile && !isLocal) delete page[name];
}

/**
 * Translates the app's messages that the page is shown again, covered or closed; other events keep their names. iPhones
 * and iPads send two messages for some of them.
 */
function eventNameOf(action: string): string | undefined {
  const isApple = isIPhone || isIPad;
  switch (action) {
    case keySet.APP_WILL_BECOME_ACTIVE:
      return isApple ? customKeySet.PAGE_ENTER : undefined;
    case keySet.APP_DID_BECOME_ACTIVE:
      return customKeySet.PAGE_ENTER;
    case keySet.APP_WILL_RESIGN_ACTIVE:
      return isApple ? customKeySet.PAGE_LEAVE : undefined;
    case keySet.APP_ON_PAUSE:
      return customKeySet.PAGE_LEAVE;
    case keySet.APP_PAGE_DISTORY:
      return customKeySet.PAGE_DESTORY;
    default:
      return action;
  }
}

interface NativeCallback {
  (message: { action_type?: string; data?: unknown }): void;
  /** False on a dispatcher that can't be replaced and calls later ones itself. It must not be called back. */
  writable?: false;
}
const earlierCallback = page.NATIVE_CALLBACK as NativeCallback | undefined;
const dispatch: NativeCallback = message => {
  console.log('NATIVE_CALLBACK', message);
  if (!message?.action_type) {
    console.log('action_type is undefined');
    return;
  }
  const eventName = eventNameOf(message.action_type);
  const isHandled = eventName && HybridEventBus.trigger(eventName, message.data || '') !== false;
  if (!isHandled && earlierCallback?.writable !== false) earlierCallback?.(message);
};
page.NATIVE_CALLBACK = dispatch;
