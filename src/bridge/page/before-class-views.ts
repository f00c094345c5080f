/** `BeforeClassBvManager`: controls the web pages over the home page. The home page and these pages have it. */
import type { PagePort } from '../../shell/page';
import { BEFORE_CLASS_COCOS_ALIAS, H5_PLUGIN_ACTION } from '../../vocabulary/before-class-views';
import type { CommonBVLoadResult, ViewPlace } from '../../vocabulary/contracts/before-class-views';
import { BEFORE_EVENT_NAME } from '../../vocabulary/views';
import { PageEventsCenter } from './events-center';
import { type H5PluginActionMessage, readOwnViewName, sendPluginAction } from './home-plugin-actions';
import type { PluginAction } from './plugin-relay';

// biome-ignore lint/suspicious/noExplicitAny: every event has its own record
type Listener = (...args: any[]) => void;
type TransferHandler = (action: string, params: unknown, reply: (data: unknown) => void) => void;

const MAIN = 'main';
const { SEND, RETURN } = H5_PLUGIN_ACTION;

export function createBeforeClassViews(port: PagePort) {
  const events = new PageEventsCenter(port);
  const callbacks = new CallbackRegistry();
  const request = (event: BEFORE_EVENT_NAME, ...args: unknown[]) => events.invokeTo(MAIN, event, ...args);
  const send = (event: BEFORE_EVENT_NAME, ...args: unknown[]) => events.emitTo(MAIN, event, ...args);

  /** Listens to an event of the main process. With `replacesEarlier`, the listener replaces all earlier ones. */
  const listenToMain = (event: BEFORE_EVENT_NAME, listener: Listener, replacesEarlier: boolean) => {
    if (replacesEarlier) events.off(MAIN, event);
    events.on(MAIN, event, listener);
  };
  const stopListening = (event: string, id: string) => {
    for (const listener of callbacks.getCallback(id) ?? []) events.off(event, listener);
    callbacks.removeCallback(id);
  };

  // Other pages' messages are also posted to this page's own window, where it may listen for them.
  events.on(MAIN, BEFORE_EVENT_NAME.PASS_MESSAGE, message => postMessage(message, '*'));

  return {
    versionCode: 1,
    CONTAINER_ALIAS: { COCOS: BEFORE_CLASS_COCOS_ALIAS },
    _event: events.operations,
    queryAllCallBack: () => callbacks.queryAllCallback(),

    loadURLByCommonBV: (url: string, bounds?: ViewPlace) =>
      request('LOAD_URL_BY_COMMON_BV', url, bounds) as Promise<CommonBVLoadResult>,
    closeBVByID: (id: number) => request('CLOSE_BV_BYID', id) as Promise<boolean>,
    triggerTopBVClose: () => request('TRIGGER_CURRENT_BV_CLOSE') as Promise<{ hasNext: boolean } | false>,
    setFrontBV: (idOrName: number | string) => request('SET_FRONT_BV', idOrName) as Promise<true>,
    setBackendBV: (idOrName: number | string) => request('SET_BACKEND_BV', idOrName) as Promise<boolean>,
    setBVFocus: (idOrName: number | string) => request('SET_BV_FOCUS', idOrName) as Promise<true>,
    getUserinfo: () => request('GET_USER_INFO') as Promise<{ uid: number | string }>,

    closeTopBV: async () => send('CLOSE_CURRENT_BV'),
    closeBV: (start?: number, deleteCount?: number) => send('CLOSE_BV', start, deleteCount),
    /** Reloads the page on top. The client ignores `id`. */
    reloadTopBV: (id?: number) => events.emitTo('*', 'RELOAD_CURRENT_BV', id),
    passMessage: (message: unknown) => send('PASS_MESSAGE', message),

    beforeBVOpen: (listener: Listener, replacesEarlier = true) =>
      listenToMain('BEFORE_BV_OPEN', listener, replacesEarlier),
    /** From now on the page on top is asked before it is closed, and closes itself. */
    beforeTopBVClose(listener: Listener, replacesEarlier = true) {
      send('SET_BEFORE_CURRENT_BV_CLOSE_CALLBACK');
      const onClose = () => {
        listener();
        postMessage({ action: 'sendBack' }, '*');
      };
      listenToMain('BEFORE_CURRENT_BV_CLOSE', onClose, replacesEarlier);
    },
    afterTopBVClose: (listener: Listener, replacesEarlier = true) =>
      listenToMain('AFTER_BV_ACTIVATED', listener, replacesEarlier),

    onMessage(listener: Listener): string {
      assertIsFunction(listener);
      // A page may add the same function several times, and remove each by its id.
      const ownListener: Listener = (...message) => listener(...message);
      const id = callbacks.registerCallback(ownListener);
      events.on(BEFORE_EVENT_NAME.PASS_MESSAGE, ownListener);
      return id;
    },
    removeMessageListener: (id: string) => stopListening(BEFORE_EVENT_NAME.PASS_MESSAGE, id),

    /** Lets this page carry out plug-in actions of other pages, as the home page does. */
    onTransferAction(actions: string[], handler: TransferHandler): string {
      assertIsFunction(handler);
      const onAction = ({ action, params, cbKey, _sendFrom }: H5PluginActionMessage) => {
        if (_sendFrom && _sendFrom === readOwnViewName()) {
          console.log(' HACK_H5Plugin_RECEIVE : 来自本容器的调用 return', action);
        } else if (actions.includes(action)) {
          handler(action, params, data => {
            if (cbKey) events.emitTo('*', RETURN, { cbKey, data });
          });
        }
      };
      const id = callbacks.registerCallback(onAction);
      events.on(SEND, onAction);
      return id;
    },
    removeTransferActionListener: (id: string) => stopListening(SEND, id),
    _proxyH5PluginAction: ((action, params, callback) => {
      console.log('HACK_H5Plugin_SEND_EVENT 2: ', action);
      sendPluginAction(events, port, { action, params, _sendFrom: readOwnViewName() }, callback);
    }) as PluginAction,
  };
}

function assertIsFunction(value: unknown): void {
  if (typeof value !== 'function') throw new Error('Callback must be a function');
}

/** Functions that pages can take back by an id. */
class CallbackRegistry {
  private readonly callbacks = new Map<string, Set<Listener>>();

  generateCallbackId(): string {
    return `cb_${Date.now()}_${Math.floor(Math.random() * 1000)}`;
  }

  registerCallback(callback: Listener): string {
    const id = this.generateCallbackId();
    this.callbacks.set(id, (this.callbacks.get(id) ?? new Set()).add(callback));
    return id;
  }

  removeCallback(id: string): boolean {
    return this.callbacks.delete(id);
  }

  getCallback(id: string): Set<Listener> | undefined {
    return this.callbacks.get(id);
  }

  queryAllCallback(): Map<string, Set<Listener>> {
    return this.callbacks;
  }
}
