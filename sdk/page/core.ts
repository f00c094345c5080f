/**
 * Sends actions to the app around the page: as messages if the app takes them, otherwise as addresses of a hidden
 * frame or, in the client, through the page around this one.
 */
import { createFrameTransport } from '../native/frame-transport';
import { isLocalOrigin, page } from '../native/page';
import { sendToParent } from '../native/parent-relay';
import { type Data, type Handler, readArguments, type Transport } from '../native/reply';
import type { Edition } from './edition';
import { findPostBox, isOldAndroid, readBridgeInfo } from './environment';
import { type Answer, createActionPromise, outcomeOf, type Result } from './result';

/** The page global by which apps answer; copies of this SDK on one page may share it. */
interface JsBridge {
  callbackPool: Record<string, Handler | undefined>;
  /** The number of the next answer key. */
  ack_no: number;
  invoke(action: string, params?: Data, handler?: Handler): string | undefined;
  callback(answer: Answer): void;
  param(message: object): string;
}

/** This action gets further answers, under its own name, each time that one of the window's buttons is pressed. */
const WINDOW_CONFIG = 'core_windowConfig';

export type Core = ReturnType<typeof createCore>;

export function createCore(edition: Edition) {
  const jsBridgeInfo = edition.completeInfo(readBridgeInfo());
  const isOnOldAndroid = isOldAndroid(jsBridgeInfo);
  const trace = (...values: unknown[]) => {
    if (edition.logsSteps) console.log(...values);
  };
  const iframeHybrid = chooseTransport(edition, trace);
  const bridge = installBridge();

  function installBridge(): JsBridge {
    const earlierBridge = edition.sharesBridge && (page.__jsBridge as JsBridge | undefined);
    const newBridge = Object.assign(earlierBridge || { callbackPool: {}, ack_no: 1 }, {
      invoke,
      callback,
      param,
    });
    page.__jsBridge = newBridge;
    return newBridge;
  }

  function invoke(action: string, params?: Data, handler?: Handler): string | undefined {
    const message: Data = { action, param: params ?? edition.defaultParams };
    const key = handler && `cbk_${bridge.ack_no++}`;
    if (key) {
      message.callbackKey = key;
      bridge.callbackPool[key] = handler;
      if (action === WINDOW_CONFIG) bridge.callbackPool[action] = handler;
    }
    const postBox = findPostBox();
    if (postBox) postBox.postMessage(bridge.param(message));
    else iframeHybrid(action, params, wrapHandler(handler));
    return key;
  }

  function callback(answer: Answer): void {
    const key = answer.callbackKey ?? '';
    const handler = bridge.callbackPool[key];
    if (!handler) {
      console.error('没有找到callbackKey');
      return;
    }
    delete answer.callbackKey;
    if (edition.movesErrcode) {
      answer.__callbackKey__ = key;
      if (answer.errcode) answer.code = answer.errcode;
      delete answer.errcode;
    }
    handler(answer);
    if (edition.keepsHandlers) return;
    if (handler.remove) handler.remove(key);
    else delete bridge.callbackPool[key];
  }

  function wrapHandler(handler: Handler | undefined): Handler | undefined {
    if (!handler || !edition.wrapsPlainAnswers) return handler;
    return shareRemove(handler, data => handler({ code: 200, data }));
  }

  function postMessageHybrid(action: string, ...args: [params?: Data | Handler, handler?: Handler]) {
    const [params, handler] = readArguments(...args);
    if (isOnOldAndroid) {
      iframeHybrid(action, params, wrapHandler(handler));
      return undefined;
    }
    // Some apps answer by calling a page global with the action's name.
    if (handler) page[action] = handler;
    return bridge.invoke(action, params, handler);
  }

  /** Sends an action. The promise settles as `outcomeOf` reads the answer; `handler` gets the same value. */
  function call(action: string, ...args: [params?: Data | Handler, handler?: Handler]): Result {
    const isCore = action.startsWith('core_');
    const [params, handler] = readArguments(...args);
    let key: string | undefined;
    const result = createActionPromise(handler, settle => {
      const onReply = shareRemove(handler, reply =>
        settle(isCore ? outcomeOf(reply) : { isSuccess: true, value: reply }),
      );
      if (isCore) key = postMessageHybrid(action, params, onReply);
      else iframeHybrid(action, params, onReply);
    });
    return Object.assign(result, {
      _action_name: action,
      _action_params: params,
      _action_callback: handler,
      _action_callback_key: key,
    });
  }

  /** Stops waiting for the answer under this key or name. */
  function removeCallback(key: string): void {
    if (Reflect.deleteProperty(page, key)) delete bridge.callbackPool[key];
  }

  return { jsBridgeInfo, iframeHybrid, postMessageHybrid, call, removeCallback, trace };
}

const param = (message: object): string => {
  try {
    return JSON.stringify(message);
  } catch {
    return '';
  }
};

/** Gives a wrapper the `remove` of the page's handler, so that it stays registered as long as the handler would. */
function shareRemove(handler: Handler | undefined, wrapper: Handler): Handler {
  if (handler?.remove) wrapper.remove = name => handler.remove?.(name);
  return wrapper;
}

function chooseTransport(edition: Edition, trace: (text: string) => void): Transport {
  if (isLocalOrigin) trace('本地环境，createHybrid');
  if (isLocalOrigin || edition.isInApp) {
    return createFrameTransport({
      nameReply: (action, id, count) => `__cb__${action}__${id}__${count}`,
      readAnswer: edition.wrapsPlainAnswers ? readServedAnswer : undefined,
    });
  }
  if (!edition.isInClient) return () => {};
  return (action, ...args) => {
    const isSent = sendToParent(action, ...readArguments(...args));
    if (!isSent && edition.needsParent) throw new Error('parent.h5PluginAction is not a function');
  };
}

/** A development server answers with a page that holds JSON. */
function readServedAnswer(frame: HTMLIFrameElement): unknown {
  try {
    return JSON.parse(frame.contentDocument?.body.firstElementChild?.textContent || '{}');
  } catch {
    return {};
  }
}
