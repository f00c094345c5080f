/**
 * Plug-in actions of the home window: a page in a view over the home calls `parent.h5PluginAction`, as if it lay in a
 * frame, and the home page carries it out.
 */
import { messageOf } from '../../base/tools/failures';
import type { PagePort } from '../../shell/page';
import { BV_NAME, H5_PLUGIN_ACTION } from '../../vocabulary/before-class-views';
import type { PageEventsCenter } from './events-center';
import { type ActionCallback, type PluginAction, runPluginAction } from './plugin-relay';
import { createUniqueTimestamp } from './unique-timestamp';

type Events = Pick<PageEventsCenter['operations'], 'on' | 'off' | 'emitTo'>;

export interface H5PluginActionMessage {
  action: string;
  params: unknown;
  cbKey?: string;
  /** The asking view's name. */
  _sendFrom?: string;
}

interface H5PluginActionReturn {
  cbKey: string;
  data: unknown;
}

export interface PluginPage {
  location: { href: string };
  parent: unknown;
  h5PluginAction?: PluginAction;
}

const { SEND, RETURN } = H5_PLUGIN_ACTION;

/** This page's name among the views; the home page has none. */
export const readOwnViewName = ({
  location,
}: Pick<PluginPage, 'location'> = globalThis): string | undefined =>
  URL.canParse(location.href) ? (new URL(location.href).searchParams.get(BV_NAME) ?? undefined) : undefined;

/** Asks the other pages to carry out an action. With `isAnsweredOnce`, `callback` gets only the first answer. */
export function sendPluginAction(
  events: Events,
  { pageId }: Pick<PagePort, 'pageId'>,
  { action, params, _sendFrom }: Omit<H5PluginActionMessage, 'cbKey'>,
  callback?: ActionCallback,
  isAnsweredOnce = true,
): void {
  // The key ends with the page's id, because two pages may ask for the same action in the same millisecond.
  const cbKey = `${action}_${createUniqueTimestamp()}${pageId}`;
  if (typeof callback === 'function') {
    const onReturn = (answer: H5PluginActionReturn) => {
      if (answer?.cbKey !== cbKey) return;
      if (isAnsweredOnce) events.off(RETURN, onReturn);
      callback(answer.data);
    };
    events.on(RETURN, onReturn);
  }
  events.emitTo('*', SEND, { action, params, cbKey, ...(_sendFrom && { _sendFrom }) });
}

/**
 * Makes a view forward its plug-in actions, and the home page carry them out. The address doesn't matter, because links
 * may have led a view to any page.
 */
export function relayPluginActions(
  events: Events,
  port: Pick<PagePort, 'pageId' | 'windowId'>,
  page: PluginPage,
): void {
  if (port.pageId === port.windowId) answerActions(events, page);
  else forwardActions(events, port, page);
}

/** Adds `parent.h5PluginAction`, unless it exists. In a view, `parent` is the page itself. */
function forwardActions(events: Events, port: Pick<PagePort, 'pageId'>, page: PluginPage): void {
  try {
    const parent = (page.parent ?? {}) as PluginPage;
    parent.h5PluginAction ??= (action, params, callback) => {
      console.log('HACK_H5Plugin_SEND_EVENT 3: ', action);
      sendPluginAction(events, port, { action, params, _sendFrom: readOwnViewName(page) }, callback);
    };
    console.log('__hookHybridSDK: window.parent.h5PluginAction 兼容程序执行完成！');
  } catch (error) {
    console.log('__hookHybridSDK: window.parent.h5PluginAction 兼容程序执行错误', messageOf(error));
  }
}

function answerActions(events: Events, page: PluginPage): void {
  events.on(SEND, ({ cbKey, ...request }: H5PluginActionMessage) => {
    if (!page.h5PluginAction) {
      console.warn('__hookHybridSDK：当前环境无 window.h5PluginAction 函数，请检查是否已经注入');
      return;
    }
    console.log('HACK_H5Plugin_RECEIVE : ', request.action);
    runPluginAction(page, request, data => {
      if (cbKey) events.emitTo('*', RETURN, { cbKey, data });
    });
  });
}
