/**
 * Pages were written for two editions of this SDK, and rely on what each of them does. All that differs stands here; the
 * rest is one code.
 */
import { isMobile, productAmong, UNKNOWN_PRODUCT } from '../native/device';
import { userAgent } from '../native/page';
import type { Data } from '../native/reply';
import { appAround, appPostBox, type BridgeInfo, isOldAndroid, terminalCheck } from './environment';
import { MINIMUM_VERSIONS } from './minimum-versions';

export interface Edition {
  isInApp: boolean;
  /** Where the page is neither in an app nor in the client, actions go nowhere. */
  isInClient: boolean;
  /** Each step is told on the console. */
  isTalkative: boolean;
  completeInfo(info: BridgeInfo): BridgeInfo;
  /** Whether the app takes messages: `wanted` is a version, or the name of what is to be called. */
  canUseCommon(info: BridgeInfo, wanted?: number | string): boolean;

  /** Another copy on the page has asked before: its answers still come. */
  keepsBridge: boolean;
  /** Any action may be answered again and again; otherwise only where the answer function has a `remove`. */
  keepsAnswers: boolean;
  /** Sent where the caller gives nothing. */
  noParams: Data | undefined;
  /** An answer's `errcode` becomes its `code`. */
  movesErrcode: boolean;
  /** What comes back by other ways than messages is the data of a good answer, not the answer. */
  wrapsOthers: boolean;
  /** An action that finds no page around this one that could take it fails; otherwise it is never answered. */
  needsParent: boolean;
  /** `hybrid` gives a result, and its answers are judged; otherwise they come as the app gives them. */
  judgesHybrid: boolean;
  /** Calls go on to the `NATIVE_CALLBACK` that was there before, where nobody listens here. */
  chainsNativeCallback: boolean;

  /** What is sent, made of what the caller gives. */
  prepare: Readonly<Record<string, (options: Data) => Data>>;
  /** The app's page class for windows that name none. */
  defaultClassNames(info: BridgeInfo): Data | undefined;
  /** `getOpenWindowClassName` may come later than the SDK: each new window asks for it, until it answers. */
  asksClassNamesLate: boolean;
  /** Requests leave a record in the page, and those that the page sends itself carry its cookies. */
  recordsRequests: boolean;
  /** Payment needs a bridge of version 210. */
  checksPayment: boolean;
  /** How a sound goes stands in the answer's data, whatever its code; only that it isn't found is told by that code. */
  keepsSoundData: boolean;
  /** A window's buttons leave the asynchronous result open. */
  keepsWindowOpen: boolean;
}

const over = (defaults: Data) => (options: Data) => ({ ...defaults, ...options });

const WINDOW = {
  ...{ pageUrl: '', title: '', navBarBgColor: '' },
  ...{ swapBack: 0, hideStatusBar: 0, hideNavBar: 0, screenDirection: 0 },
  ...{ staBarStyle: 0, showShareBtn: 0, allLight: 0 },
};
const SHARE = {
  ...{ title: '', content: '', contentWeibo: '', url: '', imgBase64: '', imgUrl: '', origin: '' },
  ...{ fileExtension: '', style: 0, shotScreen: 0, channelArray: [0, 1, 2, 3, 4], directChannel: -1 },
};

/** What the apps are known to read; they may know more. */
export type WindowLook = Data & Partial<typeof WINDOW>;
export type Shared = Data & Partial<typeof SHARE>;
/** What "share" hands on, and what is asked before "back" leaves. In which form is between the page and its app. */
export type WindowButtons = Partial<
  Record<'shareBtnBgImg' | 'shareData' | 'backShowDialog' | 'dialogData', Data[string]>
>;

const isInPhoneApp = isMobile && userAgent.toLowerCase().indexOf('_vc') > 0;

/** Version 0.0.21. */
export const OLDER: Edition = {
  isInApp: isInPhoneApp,
  isInClient: productAmong(['velmora', 'qelapp'], isInPhoneApp) !== UNKNOWN_PRODUCT,
  isTalkative: true,
  completeInfo: info => (info.jsBridge_isNewJsBridge === '1' ? { ...info, isNewJsBridge: true } : info),
  canUseCommon: (info, version) =>
    !isOldAndroid(info) &&
    Number(info.jsBridge_isNewJsBridge) === 1 &&
    (info.jsBridge_vcnum ?? Number.NaN) >= Number(version),
  keepsBridge: false,
  keepsAnswers: true,
  noParams: undefined,
  movesErrcode: false,
  wrapsOthers: false,
  needsParent: true,
  judgesHybrid: false,
  chainsNativeCallback: false,
  prepare: {
    core_openWindow: over(WINDOW),
    core_share: over(SHARE),
    core_downloader: over({ url: '', type: 0 }),
    core_copyToClipboard: over({ content: '', hint: '' }),
    core_showDialog: over({ title: '' }),
    core_httpRequest: over({ type: 'post', url: '', params: {} }),
    core_isAppInstalled: ({ url }) => ({ url }),
  },
  defaultClassNames: () => undefined,
  asksClassNamesLate: false,
  recordsRequests: false,
  checksPayment: true,
  keepsSoundData: true,
  keepsWindowOpen: true,
};

export const NEWER: Edition = {
  isInApp: terminalCheck.isInApp(),
  isInClient: terminalCheck.isProduction() !== UNKNOWN_PRODUCT,
  isTalkative: isTraced(),
  completeInfo(info) {
    const isNew = /(qel_jsbridge|jsBridge_isNewJsBridge)\/1/i.test(userAgent);
    return { ...info, jsBridge_isNewJsBridge: isNew, isNewJsBridge: isNew };
  },
  canUseCommon(info, name) {
    const version = info.jsBridge_vcnum ?? 0;
    if (isOldAndroid(info) || !info.isNewJsBridge || version < 210 || !appPostBox()) return false;
    if (!name) return true;
    const minimum = MINIMUM_VERSIONS.get(String(name));
    return minimum !== undefined && minimum <= version;
  },
  keepsBridge: true,
  keepsAnswers: false,
  noParams: {},
  movesErrcode: true,
  wrapsOthers: true,
  needsParent: false,
  judgesHybrid: true,
  chainsNativeCallback: true,
  prepare: {},
  defaultClassNames({ jsBridge_vcnum = 0 }) {
    const { ios, android } = appAround()?.classNames ?? { ios: 'WebViewController' };
    const needsAndroid = terminalCheck.isAndroid() && jsBridge_vcnum < 230 && android;
    return { className_ios: ios, ...(needsAndroid && { className_android: android }) };
  },
  asksClassNamesLate: true,
  recordsRequests: true,
  checksPayment: false,
  keepsSoundData: false,
  keepsWindowOpen: false,
};

/** A developer asks for it in the page's storage, which strangers' frames may not have. */
function isTraced(): boolean {
  try {
    return localStorage.getItem('hsclog') === '1';
  } catch {
    return false;
  }
}
