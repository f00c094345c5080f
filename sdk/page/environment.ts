/** What the user agent tells of the app around the page, and of its bridge. */
import { isAndroid, isIPad, isIPhone, isMobile, UNKNOWN_PRODUCT } from '../native/device';
import { page, userAgent } from '../native/page';
import { recordOf } from '../native/record-of';

const isInUserAgent = (text: string) => userAgent.toLowerCase().includes(text);

export interface BridgeInfo {
  jsBridge_isNewJsBridge?: string | boolean;
  isNewJsBridge?: boolean;
  /** "2.3.4", and 234 */
  jsBridge_vc?: string;
  jsBridge_vcnum?: number;
  jsBridge_os_version?: string;
}

const INFO_NAMES = ['jsBridge_isNewJsBridge', 'jsBridge_vc', 'jsBridge_os_version'] as const;

export function readBridgeInfo(): BridgeInfo {
  const info: BridgeInfo = {};
  for (const token of userAgent.split(' ')) {
    const name = INFO_NAMES.find(infoName => token.includes(`${infoName}/`));
    if (name) info[name] = token.split('/')[1];
  }
  if (info.jsBridge_vc) info.jsBridge_vcnum = Number(info.jsBridge_vc.replace(/\./g, ''));
  return info;
}

/** True before Android 4.2, whose web views speak to the app by addresses alone. */
export function isOldAndroid({ jsBridge_os_version }: BridgeInfo): boolean {
  const version = jsBridge_os_version ? Number(jsBridge_os_version.slice(0, 3)) : 10;
  return isAndroid && version < 4.2;
}

interface PostBox {
  postMessage(text: string): void;
}

/** The object that takes messages for the app. Undefined if the app takes none. */
export function findPostBox(): PostBox | undefined {
  const { webkit, QELJSBridge } = page as {
    QELJSBridge?: PostBox;
    webkit?: { messageHandlers?: { QELJSBridge?: PostBox } };
  };
  return QELJSBridge ?? webkit?.messageHandlers?.QELJSBridge;
}

interface App {
  token: string;
  plat: string;
  /** The classes in which the app shows pages. */
  classNames: { ios: string; android?: string };
}

/** The apps for phones, by the name of their check in `terminalCheck`. */
const APPS = {
  isInVelmora: {
    token: 'velmora_vc',
    plat: 'VELMORA',
    classNames: { ios: 'VelmoraWebViewController', android: 'VelmoraWebActivity' },
  },
  isInQelApp: {
    token: 'qelapp_vc',
    plat: 'QELAPP',
    classNames: { ios: 'QelWebViewController', android: 'QelWebActivity' },
  },
  isInVrell: { token: 'vrell_vc', plat: 'VRELL', classNames: { ios: 'WebViewController' } },
} satisfies Record<string, App>;

/** The app around the page, if it is one of these. */
export const findApp = (): App | undefined => Object.values(APPS).find(({ token }) => isInUserAgent(token));

function getPlat(): string {
  const app = findApp();
  if (app) return app.plat;
  if (isInUserAgent('jsbridge_vc')) return 'commonAPP';
  if (isInUserAgent('v_elmora_vc')) return 'EXE';
  if (isInUserAgent('micromessenger')) return 'Wechat';
  if (/android|webos|iphone|ipod|blackberry/i.test(userAgent)) return 'WAP';
  return isInUserAgent('xcx') ? 'XCX' : 'PC';
}

const appChecks = recordOf(
  Object.entries(APPS).map(([name, { token }]) => [name, () => isInUserAgent(token)]),
) as Record<keyof typeof APPS, () => boolean>;

export const terminalCheck = {
  isProduction: () =>
    isInUserAgent('elmora') ? 'elmora' : isInUserAgent('elapp') ? 'elapp' : UNKNOWN_PRODUCT,
  getSystem: () => (isAndroid ? 'android' : isIPhone ? 'iphone' : isIPad ? 'ipad' : 'windows'),
  getPlat,
  isInApp: () => isMobile && (findApp() !== undefined || getPlat() === 'commonAPP'),
  isInCommonApp: () => getPlat() === 'commonAPP',
  isInEXEApp: () => getPlat() === 'EXE',
  isInWeixin: () => isInUserAgent('micromessenger'),
  isInQQ: () => isInUserAgent('qq/'),
  isInWeibo: () => isInUserAgent('weibo'),
  isInMobile: () => isMobile,
  isInIos: () => isIPhone || isIPad,
  isInXCX: () => isInUserAgent('xcx'),
  isAndroid: () => isAndroid,
  isIPhone: () => isIPhone,
  isIPad: () => isIPad,
  ...appChecks,
};
