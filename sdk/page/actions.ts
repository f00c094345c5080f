/** One function for each thing that the app around a page can do. */
import { type Data, type Handler, readCall } from '../native/reply';
import { createClassNames, type WindowOptions } from './class-names';
import type { Core } from './core';
import type { Edition, Shared, WindowButtons, WindowLook } from './edition';
import { type Answer, judge, type Outcome, outcomeOf } from './result';

export type WindowConfig = WindowLook &
  WindowButtons & {
    shareCallBack?: Handler;
    dialogCallback?: Handler;
  };

export function createActions(edition: Edition, core: Core) {
  const { call, jsBridgeInfo, postMessageHybrid } = core;
  const classNames = createClassNames(edition, core);

  const act =
    <Options extends object = Data>(action: string, complete = (options: Options): object => options) =>
    (...given: [options?: Options | Handler, answer?: Handler]) => {
      const [options, answer] = readCall(...given);
      const whole = complete(options ?? ({} as Options)) as Data;
      return call(action, edition.prepare[action]?.(whole) ?? whole, answer);
    };
  /** An action that sends no data and only asks for an answer. */
  const hear = (action: string) => (answer?: Handler) => call(action, undefined, answer);

  /** Opens the page at `pageUrl` in a new window of the app. */
  const openWindow = act<WindowLook & WindowOptions>('core_openWindow', classNames.ofWindow);
  /** Opens a page that the app knows by its key: `pageKey` is, for example, "qel://course/page/detail?id=3". */
  const openUrl = act<WindowOptions & { pageKey?: string }>('core_openUrl', classNames.ofAddress);
  /** Goes back. With `backWindow: 1` the page's window closes. */
  const goBack = act<Data & { backWindow?: number }>('core_exit', options => ({ backWindow: 0, ...options }));
  const share = act<Shared>('core_share');
  const login = act('core_login');
  const showDialog = act<Data & { title?: string }>('core_showDialog');
  const getCommonParameters = hear('core_commonData');

  /**
   * Sets the title, the look and the buttons of the page's window. `shareCallBack` and `dialogCallback` are called
   * each time that the share button or the back button is pressed.
   */
  function windowConfig(...given: [options?: WindowConfig | Handler, answer?: Handler]) {
    const [{ shareCallBack, dialogCallback = leaveWindow, ...options } = {}, answer] = readCall(...given);
    return outcomeOf(answer, settle => {
      const hearWindow: Handler = (reply: Answer) => {
        const { data } = reply ?? {};
        const button = buttonOf(data);
        if (!edition.handlesButtons) settle(judge(reply));
        else if (!button) settle(judge(data));
        if (button === 'share') shareCallBack?.(data);
        if (button === 'back') dialogCallback?.(data);
      };
      hearWindow.remove = () => {};
      postMessageHybrid('core_windowConfig', options, hearWindow);
    });
  }

  /** The older edition's default for `dialogCallback`: closes the window after the question before leaving. */
  const leaveWindow = edition.handlesButtons ? () => void goBack({ backWindow: 1 }) : undefined;

  function openBrowser(...given: [options?: Data | Handler, answer?: Handler]) {
    return edition.judgesHybrid
      ? act('core_openBrowser')(...given)
      : postMessageHybrid('core_openBrowser', given[0]);
  }

  /** Starts a payment in the app. In the older edition it rejects with code 404 if the app's bridge is too old. */
  function commonPay(...given: [options?: Data | Handler, answer?: Handler]): Promise<Outcome['value']> {
    const [options, answer] = readCall(...given);
    const canPay = !edition.checksPayment || (jsBridgeInfo.jsBridge_vcnum ?? 0) >= 210;
    if (canPay) return call('core_FIRE', options, answer);
    return outcomeOf(answer, settle => settle({ isGood: false, value: { code: 404, errcode: 404 } }));
  }

  return {
    openWindow,
    core_openWindow: openWindow,
    openUrl,
    core_openUrl: openUrl,
    windowConfig,
    openBrowser,
    goBack,
    core_goBack: goBack,
    share,
    core_share: share,
    login,
    core_login: login,
    checkLogin: hear('core_isLogin'),
    nativeLog: act('core_nlog'),
    fetchImg: act('core_fetchImg'),
    dial: act('core_dial'),
    downloader: act<Data & { url?: string; type?: number }>('core_downloader'),
    copyText: act<Data & { content?: string; hint?: string }>('core_copyToClipboard'),
    imgBrowser: act('core_showImgBrowser'),
    showDialog,
    core_showDialog: showDialog,
    netType: hear('core_netStatus'),
    getCommonParameters,
    core_getCommonParameters: getCommonParameters,
    isAppInstalled: act<Data & { url?: string }>('core_isAppInstalled'),
    removeNativeLoading: hear('core_removeLoading'),
    commonPay,
    setStorage: act('core_storage'),
    getStorage: act('core_getStorage'),
    showDebuger: hear('core_showDebuger'),
  };
}

/** The window's button that was pressed, according to an answer. Undefined if the answer is about something else. */
function buttonOf(data: Answer['data']): 'share' | 'back' | undefined {
  if (typeof data?.result === 'number' && data.result >= 0) return 'share';
  return data?.res ? 'back' : undefined;
}
