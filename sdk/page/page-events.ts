/** Events that the app sends about the page. Copies of this SDK on one page share their listeners. */
import { page } from '../native/page';
import type { Core } from './core';
import type { Edition } from './edition';

export const ActionType = {
  PageEnter: 'onPageActive',
  PageLeave: 'onPagePause',
  PageDestroy: 'onPageDestroy',
  AppEnterBackground: 'onEnterBackground',
  AppEnterForeground: 'onEnterForeground',
  PagePullFresh: 'pullRefresh',
} as const;

// biome-ignore lint/suspicious/noExplicitAny: every event has its own data
type Listener = (...values: any[]) => void;
interface NativeMessage {
  action_type: string;
  data?: unknown;
}
type NativeCallback = ((message: NativeMessage) => void) & { writable?: false };

export function createPageEvents(edition: Edition, { postMessageHybrid }: Core) {
  page.callbackList ??= {};
  const listenersByType = page.callbackList as Record<string, Listener[] | undefined>;

  function listen(type: string, listener: Listener): void {
    listenersByType[type] ??= [];
    listenersByType[type].push(listener);
  }

  /** Calls the listeners of this type. Returns false if there are none. */
  function trigger(type: string, ...values: unknown[]): false | undefined {
    const listeners = listenersByType[type];
    if (!listeners?.length) return false;
    // A listener may remove itself or others while the list is run through.
    for (const listener of [...listeners]) if (listeners.includes(listener)) listener(...values);
    return undefined;
  }

  function remove(type: string, listener?: Listener): false | undefined {
    const listeners = listenersByType[type];
    if (!listeners) return false;
    for (let index = listeners.length - 1; index >= 0; index--)
      if (listeners[index] === listener) listeners.splice(index, 1);
    return undefined;
  }

  /** Calls `listener` at each event of this type that the app sends, until `remove` of the result is called. */
  function onNativeCallback(type: string, listener: Listener = () => {}) {
    if (!edition.chainsNativeCallback) getExtraTypes().push(type);
    listen(type, listener);
    return { remove: () => void remove(type, listener) };
  }
  const createSubscriber = (type: string) => (listener?: Listener) => onNativeCallback(type, listener);

  installNativeCallback(edition, trigger);
  return {
    listen,
    trigger,
    remove,
    onNativeCallback,
    onPageEnter: createSubscriber(ActionType.PageEnter),
    onPageLeave: createSubscriber(ActionType.PageLeave),
    onPageDestroy: createSubscriber(ActionType.PageDestroy),
    onPagePullFresh: (listener?: Listener) => ({
      ...onNativeCallback(ActionType.PagePullFresh, listener),
      /** Tells the app to hide its sign of loading. */
      pullRefreshFinish: () => void postMessageHybrid('pullRefreshFinish'),
    }),
  };
}

/** Types of events that pages have asked the older edition for, beside those in `ActionType`. */
function getExtraTypes(): string[] {
  page.extroActionTypePool ??= [];
  return page.extroActionTypePool as string[];
}

function installNativeCallback(
  edition: Edition,
  trigger: (type: string, data: unknown) => false | undefined,
) {
  if (!edition.chainsNativeCallback) {
    const extraTypes = getExtraTypes();
    const knownTypes: readonly string[] = Object.values(ActionType);
    const dispatch: NativeCallback = ({ action_type: type, data }) => {
      if (knownTypes.includes(type) || extraTypes.includes(type)) trigger(type, data);
      else console.log(`unknown action_type: ${type}`);
    };
    // If a newer copy is on the page, its dispatcher stays in place and calls this one.
    Reflect.set(page, 'NATIVE_CALLBACK', dispatch);
    return;
  }
  const earlierCallback = page.NATIVE_CALLBACK as NativeCallback | undefined;
  let laterCallback: NativeCallback | undefined;
  let passedMessage: NativeMessage | undefined;
  const dispatch: NativeCallback = message => {
    // A later dispatcher may call this one with the same message again.
    if (trigger(message.action_type, message.data) !== false || message === passedMessage) return;
    passedMessage = message;
    if (earlierCallback?.writable !== false) earlierCallback?.(message);
    laterCallback?.(message);
    passedMessage = undefined;
  };
  dispatch.writable = false;
  Reflect.defineProperty(page, 'callbackList', { value: page.callbackList, writable: false });
  // Other SDKs assign `NATIVE_CALLBACK` as they load. With a read-only property that would throw in a module.
  Reflect.defineProperty(page, 'NATIVE_CALLBACK', {
    get: () => dispatch,
    set: (next: NativeCallback | undefined) => {
      laterCallback = next;
    },
  });
}
