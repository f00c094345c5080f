/** Actions that open and leave pages, windows and classrooms. */
import { isMobile, UNKNOWN_PRODUCT } from '../native/device';
import { page } from '../native/page';
import { findParentAction } from '../native/parent-relay';
import type { Data, Handler } from '../native/reply';
import {
  type ActionRequest,
  actionWithData,
  actionWithOutcomes,
  actionWithReply,
  check,
  type DataWith,
  fixedAction,
  requireField,
  send,
  sendChecked,
} from './action';
import { production } from './environment';
import { createHybridCallback, hybrid, reportMissingApp } from './transport';

export const exitH5 = fixedAction('webExit');
/** Sends an action of the app by its name, for actions that have no function here. */
export const gotoPage = (step: { action: string; data?: Data }): void => send(step?.action, step?.data);
export const navigate = actionWithOutcomes<DataWith<'url'>>(
  'openAppRuoterPage',
  requireField('url', 'navigate api data.url is  undefined'),
);

export function openWxApp(request: ActionRequest<DataWith<'userName' | 'path'>>): void {
  const { data, success, notFound } = request ?? {};
  if (data) data.type ??= 0;
  const requireApp = check(
    fields => fields?.userName && fields.path,
    'openWxApp api data.userName or data.path is undefined',
  );
  sendChecked('liveOpenWxApplet', [requireApp], data, createHybridCallback(success, notFound));
}

export const liveOpenApp = actionWithOutcomes<DataWith<'packageName'>>(
  'liveOpenApp',
  requireField('packageName', 'packageName is required!'),
);
export const commonJumpPage = (page: { url: string }) =>
  sendChecked('APPJumpProtocol', [requireField('protocolString', 'protocol is undefined')], {
    protocolString: page?.url,
  });
export const openWebPage = actionWithData('liveOpenWebPage');
export const closeWebPage = actionWithData('liveExitWebPage');

export interface WindowOptions {
  url: string;
  dialogTitle?: string;
  dialogSubTitle?: string;
  /** The text of the dialog's left button. */
  positiveText?: string;
  /** The text of the dialog's right button. */
  negativeText?: string;
  dialogCloseBtn?: unknown;
  hideNav?: unknown;
}

/** Opens `url` in a new window of the app. */
export function openWindow(options: WindowOptions, handler?: Handler) {
  const { url, dialogTitle, dialogSubTitle, dialogCloseBtn, hideNav, positiveText, negativeText } =
    options ?? {};
  const data = {
    url,
    dialogTitle,
    dialogSubTitle,
    dialogLeftText: positiveText,
    dialogRightText: negativeText,
    dialogCloseBtn,
    hideNav,
  };
  return sendChecked('openWindow', [requireField('url', 'url is required', false)], data, handler);
}

export const openLiveWindow = actionWithReply<DataWith<'url'>>(
  'openLiveWindow',
  requireField('url', 'url is required', false),
);

const REFRESH_ORDERS_SCRIPT = 'javascript:void(window.orderListPageRefresh && window.orderListPageRefresh())';
/** Opens an order in a window. When that has closed, the app runs the script `evalStr` in this page. */
export const openOrderWindow = (order: { url: string; evalStr?: string }) =>
  sendChecked('openOrderWindow', [requireField('url', 'openOrderWindow url is not function')], {
    url: order?.url,
    evalStr: order?.evalStr ?? REFRESH_ORDERS_SCRIPT,
  });

export const openCustomerService = actionWithData('openOnlineService');
export const openCachelist = fixedAction('openCachelist');
export const openSalelist = fixedAction('openSalelist');
export const pageLoadingComplete = fixedAction('pageLoadingComplete');
export const setInputPositionOnFocus = fixedAction('setSoftInputResize');
/** In the apps `clickable` has the opposite meaning: 1 stops clicks. */
export const disableClickWholeH5Page = fixedAction('canClickableWholeH5Page', { clickable: 1 });
export const ableClickWholeH5Page = fixedAction('canClickableWholeH5Page', { clickable: 0 });
export const disableWebScroll = fixedAction('disableWebScroll', { isDisable: 1 });
export const ableWebScroll = fixedAction('disableWebScroll', { isDisable: 0 });
export const hideTitleBar = fixedAction('commonHideTitleBar', { is_hide: 1 });
export const showTitleBar = fixedAction('commonHideTitleBar', { is_hide: 0 });
export const editBarTitle = actionWithData<DataWith<'title'>>(
  'commonUpdateBarTitle',
  requireField('title', 'title is undefined'),
);
export const disableBack = (handler?: Handler): void =>
  send('webCacheForbidBack', { forbidBack: true }, handler);
export const ableBack = (handler?: Handler): void =>
  send('webCacheForbidBack', { forbidBack: false }, handler);

/** Sends the actions that leave a page. Unlike all others they reach the client without the page's key. */
function sendLeaveActions(...steps: [action: string, data?: Data][]): void {
  const sendAction = isMobile ? hybrid : production === UNKNOWN_PRODUCT ? undefined : findParentAction();
  if (!sendAction) reportMissingApp();
  for (const step of steps) sendAction?.(...step);
}

/** Goes back. `exit` closes the page itself, too; `noteach` is for pages outside a lesson. */
export function goBack(options?: { exit?: boolean; noteach?: unknown }): void {
  const { exit, noteach } = options ?? {};
  const data = { finishPage: exit === true ? 1 : 0 };
  if (noteach) sendLeaveActions(['exit', data]);
  else sendLeaveActions(['webCacheFinishPage', data], ['closeWebCacheVc']);
}

/** Sets whether going back also closes the page itself, as `exit` does in `goBack`. Doesn't go back yet. */
export const setBackMode = (finishesPage?: unknown): void =>
  sendLeaveActions(['webCacheFinishPage', { finishPage: finishesPage ? 1 : 0 }]);

const createRoomOpener =
  (method: string) =>
  (room: { url: string }): void => {
    const url = room?.url;
    const client = page.DacetClient as { invokeMethod(method: string, url: string): void } | undefined;
    if (!url) console.error('url is not defined');
    else if (isMobile) location.href = url;
    else if (client) client.invokeMethod(method, url);
    else console.log('there no define dacet');
  };
/**
 * Enters the live classroom at `url`. On a phone this page navigates there. In the client an older classroom opens, whose
 * page runs the class by itself.
 */
export const enterLiveRoom = createRoomOpener('GoClassRoom');
/** Opens the recorded lesson at `url`, in the same way as `enterLiveRoom`. */
export const enterPlayBackRoom = createRoomOpener('GoVideoShow');
export const enterTest = actionWithData('enterModiTest');
