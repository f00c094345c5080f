/**
 * Plug-in actions: a page in any view asks, the page in the view "room" carries them out and answers. Pages made for
 * other hosts find `h5PluginAction` and `CALLBACK_NATIVE` where they look for them.
 */
import { messageOf } from '../../../base/tools/failures';
import { IpcChannelEventName } from '../../../vocabulary/channels';
import { BrowserViewNameAlias } from '../../../vocabulary/views';
import { type ActionCallback, type PluginAction, runPluginAction } from '../plugin-relay';
import { createUniqueTimestamp } from '../unique-timestamp';
import type { IpcFunc } from './event-bus';

interface PluginRequest {
  action: string;
  params: unknown;
  /** The event that brings the result. */
  __cb?: string;
  __containerId?: number;
  /** The asking view; none when its address doesn't name it. */
  __origin?: string;
}

export interface PluginPage {
  readonly location: { search: string; pathname: string };
  readonly parent: object;
  h5PluginAction?: PluginAction;
  CALLBACK_NATIVE?: (notice: unknown) => unknown;
  /** Comes with the page's own library, sooner or later. */
  NATIVE_CALLBACK?: (notice: unknown) => unknown;
}

interface PluginClient {
  readonly __containerId__?: number;
  readonly invokeEmitOn: IpcFunc;
  readonly invokeMethod: { callH5PluginAction: PluginAction };
}

const EVENT = IpcChannelEventName.FEH5PLUGIN;
const { ROOM, COURSECONTAINER, SHULTCONTAINER, FENMAR, NOBOOK, GGB } = BrowserViewNameAlias;
/** Views that carry out the actions of their frames themselves, so that nothing is forwarded. */
const VIEWS_WITHOUT_FORWARDING: readonly string[] = [COURSECONTAINER, SHULTCONTAINER, FENMAR, NOBOOK, GGB];
const SELF_SERVING_PATH = 'xq-plugin';

const LOOKUP_INTERVAL_MS = 100;
const MAX_LOOKUPS = 50;

export function hackH5PluginActionIfNotExist(client: PluginClient, page: PluginPage): void {
  const query = new URLSearchParams(page.location.search);
  const viewName = query.get('__browserViewName__') ?? undefined;
  const parentViewName = query.get('__parentBVName__') ?? undefined;
  console.log('HACK_H5Plugin', viewName, parentViewName);
  const askRoom = createSender(client, viewName);

  if (parentViewName) {
    const servesItself =
      VIEWS_WITHOUT_FORWARDING.includes(viewName ?? '') || page.location.pathname.includes(SELF_SERVING_PATH);
    const forward: PluginAction = (action, params, callback) => {
      if (servesItself) return;
      console.log('HACK_H5Plugin SEND_2_PARENT : ', action);
      askRoom(action, params, callback);
    };
    try {
      Object.assign(page.parent, { h5PluginAction: forward });
    } catch (error) {
      console.log('__hookHybridSDK： window.parent.h5PluginAction处理错误 =>', messageOf(error));
    }
  }
  answerActions(client.invokeEmitOn, page);
  client.invokeMethod.callH5PluginAction = (action, params, callback) => {
    console.log('HACK_H5Plugin_SEND_2_ROOM:', action, params);
    if (viewName !== ROOM) askRoom(action, params, callback);
  };
  provideNativeCallback(page);
}

function createSender({ invokeEmitOn: bus, __containerId__ }: PluginClient, viewName: string | undefined) {
  return (action: string, params: unknown, callback: ActionCallback | undefined) => {
    const __cb = `${action}_${createUniqueTimestamp()}`;
    // An action may answer more than once: for a sound, when it begins and when it has ended.
    bus.on(__cb, result => {
      try {
        callback?.(result);
      } catch (error) {
        console.log('HACK_H5Plugin_SEND_2_ROOM: execute cb error', error);
      }
    });
    const request: PluginRequest = {
      action,
      params,
      __cb,
      __containerId: __containerId__,
      __origin: viewName,
    };
    bus.emit(EVENT, request, ROOM);
  };
}

function answerActions(bus: IpcFunc, page: PluginPage): void {
  bus.on(EVENT, ({ action, params, __cb, __containerId, __origin }: PluginRequest, extInfo) => {
    console.log('HACK_H5Plugin_GET_EVENT:', action, params, ', from =', __origin);
    runPluginAction(
      page,
      { action, params: { ...(params as object), containerId: __containerId } },
      result => {
        // Send the result only to the page that has asked, because that page chose the event's name. Other pages could
        // take the result for an event that this page has sent itself.
        const { sourceID: targetId, sourceContainer: targetType } = extInfo;
        if (__cb) bus.emit(__cb, result, { targetId, targetType });
      },
    );
  });
}

/** The main process calls `CALLBACK_NATIVE`; pages bring it along under either name, often long after they have loaded. */
function provideNativeCallback(page: PluginPage, lookupCount = 1): void {
  const nativeCallback = page.CALLBACK_NATIVE ?? page.NATIVE_CALLBACK;
  if (nativeCallback) {
    console.log(page.CALLBACK_NATIVE ? 'CALLBACK_NATIVE ready' : 'NATIVE_CALLBACK ready', lookupCount);
    page.CALLBACK_NATIVE = nativeCallback;
  } else if (lookupCount < MAX_LOOKUPS) {
    setTimeout(() => provideNativeCallback(page, lookupCount + 1), LOOKUP_INTERVAL_MS);
  } else {
    page.CALLBACK_NATIVE = notice => {
      console.log('HACK_H5Plugin CALLBACK_NATIVE : ', notice);
      return page.NATIVE_CALLBACK!(notice);
    };
  }
}
