/** One function for each thing that the app around a page can do. */
import { type Data, type Handler, readArguments } from '../native/reply';
import { createClassNames, type WindowOptions } from './class-names';
import type { Core } from './core';
import type { Edition, ShareOptions, WindowButtons, WindowLook } from './edition';
import { type Answer, createActionPromise, type Outcome, outcomeOf } from './result';

export type WindowConfig = WindowLook &
  WindowButtons & {
    shareCallBack?: Handler;
    dialogCallback?: Handler;
  };

export function createActions(edition: Edition, core: Core) {
  const { call, jsBridgeInfo, postMessageHybrid } = core;
  const classNames = createClassNames(edition, core);

  const actionWithOptions =
    <Options extends object = Data>(
      action: string,
      completeOptions = (options: Options): object => options,
    ) =>
    (...args: [options?: Options | Handler, handler?: Handler]) => {
      const [options, handler] = readArguments(...args);
      const data = completeOptions(options ?? ({} as Options)) as Data;
      return call(action, edition.prepare[action]?.(data) ?? data, handler);
    };
  /** An action that sends no data and only asks for an answer. */
  const actionForReply = (action: string) => (handler?: Handler) => call(action, undefined, handler);

  /** Opens the page at `pageUrl` in a new window of the app. */
  const openWindow = actionWithOptions<WindowLook & WindowOptions>('core_openWindow', classNames.addToWindow);
  /** Opens a page that the app knows by its key: `pageKey` is, for example, "qel://course/page/detail?id=3". */
  const openUrl = actionWithOptions<WindowOptions & { pageKey?: string }>(
    'core_openUrl',
    classNames.addToAddress,
  );
  /** Goes back. With `backWindow: 1` the page's window closes. */
  const goBack = actionWithOptions<Data & { backWindow?: number }>('core_exit', options => ({
    backWindow: 0,
    ...options,
  }));
  const share = actionWithOptions<ShareOptions>('core_share');
  const login = actionWithOptions('core_login');
  const showDialog = actionWithOptions<Data & { title?: string }>('core_showDialog');
  const getCommonParameters = actionForReply('core_commonData');

  /**
   * Sets the title, the look and the buttons of the page's window. `shareCallBack` and `dialogCallback` are called
   * each time that the share button or the back button is pressed.
   */
  function windowConfig(...args: [options?: WindowConfig | Handler, handler?: Handler]) {
    const [{ shareCallBack, dialogCallback = leaveWindow, ...options } = {}, handler] = readArguments(
      ...args,
    );
    return createActionPromise(handler, settle => {
      const onReply: Handler = (reply: Answer) => {
        const { data } = reply ?? {};
        const button = findPressedButton(data);
        if (!edition.handlesButtons) settle(outcomeOf(reply));
        else if (!button) settle(outcomeOf(data));
        if (button === 'share') shareCallBack?.(data);
        if (button === 'back') dialogCallback?.(data);
      };
      onReply.remove = () => {};
      postMessageHybrid('core_windowConfig', options, onReply);
    });
  }

  /** The older edition's default for `dialogCallback`: closes the window after the question before leaving. */
  const leaveWindow = edition.handlesButtons ? () => void goBack({ backWindow: 1 }) : undefined;

  function openBrowser(...args: [options?: Data | Handler, handler?: Handler]) {
    return edition.hybridReturnsPromise
      ? actionWithOptions('core_openBrowser')(...args)
      : postMessageHybrid('core_openBrowser', args[0]);
  }

  /** Starts a payment in the app. In the older edition it rejects with code 404 if the app's bridge is too old. */
  function commonPay(...args: [options?: Data | Handler, handler?: Handler]): Promise<Outcome['value']> {
    const [options, handler] = readArguments(...args);
    const canPay = !edition.checksPayment || (jsBridgeInfo.jsBridge_vcnum ?? 0) >= 210;
    if (canPay) return call('core_FIRE', options, handler);
    return createActionPromise(handler, settle =>
      settle({ isSuccess: false, value: { code: 404, errcode: 404 } }),
    );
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
    checkLogin: actionForReply('core_isLogin'),
    nativeLog: actionWithOptions('core_nlog'),
    fetchImg: actionWithOptions('core_fetchImg'),
    dial: actionWithOptions('core_dial'),
    downloader: actionWithOptions<Data & { url?: string; type?: number }>('core_downloader'),
    copyText: actionWithOptions<Data & { content?: string; hint?: string }>('core_copyToClipboard'),
    imgBrowser: actionWithOptions('core_showImgBrowser'),
    showDialog,
    core_showDialog: showDialog,
    netType: actionForReply('core_netStatus'),
    getCommonParameters,
    core_getCommonParameters: getCommonParameters,
    isAppInstalled: actionWithOptions<Data & { url?: string }>('core_isAppInstalled'),
    removeNativeLoading: actionForReply('core_removeLoading'),
    commonPay,
    setStorage: actionWithOptions('core_storage'),
    getStorage: actionWithOptions('core_getStorage'),
    showDebuger: actionForReply('core_showDebuger'),
  };
}

/** The window's button that was pressed, according to an answer. Undefined if the answer is about something else. */
function findPressedButton(data: Answer['data']): 'share' | 'back' | undefined {
  if (typeof data?.result === 'number' && data.result >= 0) return 'share';
  return data?.res ? 'back' : undefined;
}
