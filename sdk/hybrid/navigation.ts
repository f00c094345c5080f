/** Pages, windows, classrooms, and the ways back. */
import { isMobile, UNKNOWN_PRODUCT } from '../native/device';
import { page } from '../native/page';
import { parentAction } from '../native/parent-relay';
import type { Data, Handler } from '../native/reply';
import { ask, type Choice, check, choose, has, order, send, sendChecked, tell, type With } from './action';
import { production } from './environment';
import { createHybridCallback, hybrid, reportNobody } from './transport';

export const exitH5 = order('webExit');
export const gotoPage = (step: { action: string; data?: Data }): void => send(step?.action, step?.data);
export const navigate = choose<With<'url'>>(
  'openAppRuoterPage',
  has('url', 'navigate api data.url is  undefined'),
);

export function openWxApp(choice: Choice<With<'userName' | 'path'>>): void {
  const { data, success, notFound } = choice ?? {};
  if (data) data.type ??= 0;
  const names = check(
    given => given?.userName && given.path,
    'openWxApp api data.userName or data.path is undefined',
  );
  sendChecked('liveOpenWxApplet', [names], data, createHybridCallback(success, notFound));
}

export const liveOpenApp = choose<With<'packageName'>>(
  'liveOpenApp',
  has('packageName', 'packageName is required!'),
);
export const commonJumpPage = (page: { url: string }) =>
  sendChecked('APPJumpProtocol', [has('protocolString', 'protocol is undefined')], {
    protocolString: page?.url,
  });
export const openWebPage = tell('liveOpenWebPage');
export const closeWebPage = tell('liveExitWebPage');

export interface WindowOptions {
  url: string;
  dialogTitle?: string;
  dialogSubTitle?: string;
  positiveText?: string;
  negativeText?: string;
  dialogCloseBtn?: unknown;
  hideNav?: unknown;
}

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
  return sendChecked('openWindow', [has('url', 'url is required', false)], data, handler);
}

export const openLiveWindow = ask<With<'url'>>('openLiveWindow', has('url', 'url is required', false));

const REFRESH_ORDERS = 'javascript:void(window.orderListPageRefresh && window.orderListPageRefresh())';
/** The app runs `evalStr` in this page when the order's window has closed. */
export const openOrderWindow = (order: { url: string; evalStr?: string }) =>
  sendChecked('openOrderWindow', [has('url', 'openOrderWindow url is not function')], {
    url: order?.url,
    evalStr: order?.evalStr ?? REFRESH_ORDERS,
  });

export const openCustomerService = tell('openOnlineService');
export const openCachelist = order('openCachelist');
export const openSalelist = order('openSalelist');
export const pageLoadingComplete = order('pageLoadingComplete');
export const setInputPositionOnFocus = order('setSoftInputResize');
/** Apps know it so: 1 is what can't be clicked. */
export const disableClickWholeH5Page = order('canClickableWholeH5Page', { clickable: 1 });
export const ableClickWholeH5Page = order('canClickableWholeH5Page', { clickable: 0 });
export const disableWebScroll = order('disableWebScroll', { isDisable: 1 });
export const ableWebScroll = order('disableWebScroll', { isDisable: 0 });
export const hideTitleBar = order('commonHideTitleBar', { is_hide: 1 });
export const showTitleBar = order('commonHideTitleBar', { is_hide: 0 });
export const editBarTitle = tell<With<'title'>>('commonUpdateBarTitle', has('title', 'title is undefined'));
export const disableBack = (handler?: Handler): void =>
  send('webCacheForbidBack', { forbidBack: true }, handler);
export const ableBack = (handler?: Handler): void =>
  send('webCacheForbidBack', { forbidBack: false }, handler);

/** On the way back the client is told without the page's key. */
function leave(...steps: [action: string, data?: Data][]): void {
  const entry = isMobile ? hybrid : production === UNKNOWN_PRODUCT ? undefined : parentAction();
  if (!entry) reportNobody();
  for (const step of steps) entry?.(...step);
}

/** `exit` closes the page itself, too; `noteach` is for pages outside a lesson. */
export function goBack(way?: { exit?: boolean; noteach?: unknown }): void {
  const { exit, noteach } = way ?? {};
  const data = { finishPage: exit === true ? 1 : 0 };
  if (noteach) leave(['exit', data]);
  else leave(['webCacheFinishPage', data], ['closeWebCacheVc']);
}

export const setBackMode = (finishesPage?: unknown): void =>
  leave(['webCacheFinishPage', { finishPage: finishesPage ? 1 : 0 }]);

const roomBy =
  (method: string) =>
  (room: { url: string }): void => {
    const url = room?.url;
    const client = page.DacetClient as { invokeMethod(method: string, url: string): void } | undefined;
    if (!url) console.error('url is not defined');
    else if (isMobile) location.href = url;
    else if (client) client.invokeMethod(method, url);
    else console.log('there no define dacet');
  };
export const enterLiveRoom = roomBy('GoClassRoom');
export const enterPlayBackRoom = roomBy('GoVideoShow');
export const enterTest = tell('enterModiTest');
