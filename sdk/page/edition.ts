/**
 * Pages were written for two editions of this SDK, and rely on how each of them behaves. All differences are listed
 * here; the rest of the code is shared.
 */
import { detectProduct, isMobile, UNKNOWN_PRODUCT } from '../native/device';
import { userAgent } from '../native/page';
import type { Data } from '../native/reply';
import { type BridgeInfo, findApp, findPostBox, isOldAndroid, terminalCheck } from './environment';
import { MINIMUM_VERSIONS } from './minimum-versions';

export interface Edition {
  isInApp: boolean;
  /** If the page is neither in an app nor in the client, actions are dropped. */
  isInClient: boolean;
  /** Each step is logged to the console. */
  logsSteps: boolean;
  completeInfo(info: BridgeInfo): BridgeInfo;
  /**
   * Whether the app takes messages and is new enough. `required` is the lowest version of its bridge in the older
   * edition, and the name of a function of this SDK in the newer one.
   */
  canUseCommon(info: BridgeInfo, required?: number | string): boolean;

  /** Shares `__jsBridge` with an earlier copy of the SDK on the page, which thus still gets its answers. */
  sharesBridge: boolean;
  /** True: every handler stays registered, so the app can answer again. False: only those with a `remove`. */
  keepsHandlers: boolean;
  /** The parameters that are sent if the caller gives none. */
  defaultParams: Data | undefined;
  /** An answer's `errcode` becomes its `code`. */
  movesErrcode: boolean;
  /** An answer that doesn't come as a message is only the data of a good answer, and is wrapped into one. */
  wrapsPlainAnswers: boolean;
  /** True: in the client an action fails if the page around this one takes none. False: it is then never answered. */
  needsParent: boolean;
  /** True: `outcomeOf` also reads the answers. False: they come unchanged. */
  hybridReturnsPromise: boolean;
  /** Events without a listener here are passed on to the `NATIVE_CALLBACK` that the page had before. */
  chainsNativeCallback: boolean;

  /** Functions that complete the caller's options before they are sent, by action. */
  prepare: Readonly<Record<string, (options: Data) => Data>>;
  /** The app's page class for windows that name none. */
  getDefaultClassNames(info: BridgeInfo): Data | undefined;
  /** `getOpenWindowClassName` may come later than the SDK: each new window asks for it, until it answers. */
  asksClassNamesLate: boolean;
  /** Requests leave a record in the page, and those that the page sends itself carry its cookies. */
  recordsRequests: boolean;
  /** Payment needs a bridge of version 210. */
  checksPayment: boolean;
  /** A sound's state is read from the answer's `data`, whatever its `code`; only "not found" is read from `code`. */
  keepsSoundData: boolean;
  /**
   * A pressed button of the window doesn't settle the promise of `windowConfig`. By default, a confirmed question
   * before leaving closes the window.
   */
  handlesButtons: boolean;
}

const withDefaults = (defaults: Data) => (options: Data) => ({ ...defaults, ...options });

const WINDOW_DEFAULTS = {
  pageUrl: '',
  title: '',
  navBarBgColor: '',
  swapBack: 0,
  hideStatusBar: 0,
  hideNavBar: 0,
  screenDirection: 0,
  staBarStyle: 0,
  showShareBtn: 0,
  allLight: 0,
};
const SHARE_DEFAULTS = {
  title: '',
  content: '',
  contentWeibo: '',
  url: '',
  imgBase64: '',
  imgUrl: '',
  origin: '',
  fileExtension: '',
  style: 0,
  shotScreen: 0,
  channelArray: [0, 1, 2, 3, 4],
  directChannel: -1,
};

/** Options of a window that the apps are known to read; others are sent, too. */
export type WindowLook = Data & Partial<typeof WINDOW_DEFAULTS>;
export type ShareOptions = Data & Partial<typeof SHARE_DEFAULTS>;
/** What the share button shares, and the question before the back button leaves. The app defines the form of both. */
export type WindowButtons = Partial<
  Record<'shareBtnBgImg' | 'shareData' | 'backShowDialog' | 'dialogData', Data[string]>
>;

const isInPhoneApp = isMobile && userAgent.toLowerCase().indexOf('_vc') > 0;

/** Version 0.0.21. */
export const OLDER: Edition = {
  isInApp: isInPhoneApp,
  isInClient: detectProduct(['velmora', 'qelapp'], isInPhoneApp) !== UNKNOWN_PRODUCT,
  logsSteps: true,
  completeInfo: info => (info.jsBridge_isNewJsBridge === '1' ? { ...info, isNewJsBridge: true } : info),
  canUseCommon: (info, version) =>
    !isOldAndroid(info) &&
    Number(info.jsBridge_isNewJsBridge) === 1 &&
    (info.jsBridge_vcnum ?? Number.NaN) >= Number(version),
  sharesBridge: false,
  keepsHandlers: true,
  defaultParams: undefined,
  movesErrcode: false,
  wrapsPlainAnswers: false,
  needsParent: true,
  hybridReturnsPromise: false,
  chainsNativeCallback: false,
  prepare: {
    core_openWindow: withDefaults(WINDOW_DEFAULTS),
    core_share: withDefaults(SHARE_DEFAULTS),
    core_downloader: withDefaults({ url: '', type: 0 }),
    core_copyToClipboard: withDefaults({ content: '', hint: '' }),
    core_showDialog: withDefaults({ title: '' }),
    core_httpRequest: withDefaults({ type: 'post', url: '', params: {} }),
    core_isAppInstalled: ({ url }) => ({ url }),
  },
  getDefaultClassNames: () => undefined,
  asksClassNamesLate: false,
  recordsRequests: false,
  checksPayment: true,
  keepsSoundData: true,
  handlesButtons: true,
};

export const NEWER: Edition = {
  isInApp: terminalCheck.isInApp(),
  isInClient: terminalCheck.isProduction() !== UNKNOWN_PRODUCT,
  logsSteps: isTraced(),
  completeInfo(info) {
    const isNew = /(qel_jsbridge|jsBridge_isNewJsBridge)\/1/i.test(userAgent);
    return { ...info, jsBridge_isNewJsBridge: isNew, isNewJsBridge: isNew };
  },
  canUseCommon(info, name) {
    const version = info.jsBridge_vcnum ?? 0;
    if (isOldAndroid(info) || !info.isNewJsBridge || version < 210 || !findPostBox()) return false;
    if (!name) return true;
    const minimum = MINIMUM_VERSIONS.get(String(name));
    return minimum !== undefined && minimum <= version;
  },
  sharesBridge: true,
  keepsHandlers: false,
  defaultParams: {},
  movesErrcode: true,
  wrapsPlainAnswers: true,
  needsParent: false,
  hybridReturnsPromise: true,
  chainsNativeCallback: true,
  prepare: {},
  getDefaultClassNames({ jsBridge_vcnum = 0 }) {
    const { ios, android } = findApp()?.classNames ?? { ios: 'WebViewController' };
    const androidClassName = terminalCheck.isAndroid() && jsBridge_vcnum < 230 && android;
    return { className_ios: ios, ...(androidClassName && { className_android: android }) };
  },
  asksClassNamesLate: true,
  recordsRequests: true,
  checksPayment: false,
  keepsSoundData: false,
  handlesButtons: false,
};

/** Page authors turn tracing on by `localStorage.hsclog`. Frames of other sites may have no access to the storage. */
function isTraced(): boolean {
  try {
    return localStorage.getItem('hsclog') === '1';
  } catch {
    return false;
  }
}
