import { BeforeClassLog } from '../base/log/logger';
import { isMac } from '../base/tools/environment';
import { apis, endpoints, renderProtocol, runtimeConfig } from '../config';
import { NEED_REDIRECT } from '../network/interception/url-steps';
import { splitAtToken } from '../network/local-files';
import { TIPS } from '../vocabulary';

export interface HomePageList {
  launch: string;
  offline: string;
  online: string;
}

/** Address of the home page, with a new time stamp on every call. */
export function getOnlineURL(): string {
  const { appMainHome = '', appHost, appVersionCode, tips } = runtimeConfig;
  const pageAddress = appMainHome.startsWith('http') ? appMainHome : `${appHost}/${appMainHome}`;
  const query = Object.entries({
    os: isMac ? 'macos' : 'stuwin',
    versionCode: appVersionCode ?? '',
    isVuv: 1,
    timestamp: Date.now(),
    ...(tips && { [TIPS]: tips }),
  });
  return `${pageAddress}?${query.map(pair => pair.map(encodeURIComponent).join('=')).join('&')}`;
}

/** Addresses of the pages that a start can show. The online home page gets the query of the launch link. */
export function pageListURL(argv: readonly string[]): HomePageList {
  BeforeClassLog.info('[课前页]：进入主进程的入参', argv.join(','));
  const link = argv.find(isLaunchLink);
  return {
    launch: renderProtocol.launch_new,
    offline: runtimeConfig.appOfflineMainHome,
    online: getOnlineURL() + readLaunchQuery(link),
  };
}

export function isLaunchLink(argument: string): boolean {
  const scheme = runtimeConfig.appUrlScheme;
  return Boolean(scheme) && argument.startsWith(`${scheme}:`);
}

/**
 * What a launch link adds to the home address: "&" and its query, or nothing. Any web page can open such a link. A query with a
 * mark of the request chain is dropped, because the chain would load another page or file in place of the home page.
 */
function readLaunchQuery(link = ''): string {
  const query = link.split('?')[1] ?? '';
  const hasMark = query.includes(NEED_REDIRECT) || splitAtToken(query) !== null;
  return query && !hasMark ? `&${query}` : '';
}

/** The service's public site has no home page for clients: they are sent to the main API host. */
export function replacePublicSite(address: string): string {
  const { appHost } = runtimeConfig;
  return appHost.includes(endpoints.webSite) ? address.replace(appHost, () => apis.DREM) : address;
}

export const isErrorPage = (url: string): boolean => url.startsWith(renderProtocol.programError);

/**
 * Whether this is the offline home page, with any of its views: the part after "#" says which one is shown. In a test
 * environment the address has a query.
 */
export const isOfflineHome = (url: string): boolean =>
  url.split(/[?#]/, 1)[0] === runtimeConfig.appOfflineMainHome;

/** Whether this is one of the client's own pages that are shown while the home page is not available. */
export const isFallbackPage = (url: string): boolean => isErrorPage(url) || isOfflineHome(url);
