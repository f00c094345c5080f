import { BeforeClassLog } from '../base/log/logger';
import { isMac } from '../base/tools/environment';
import { apis, endpoints, renderProtocol, runtimeConfig } from '../config';

export interface HomePageList {
  launch: string;
  offline: string;
  online: string;
}

/** The home page as it is addressed now; the time stamp is fresh on every call. */
export function getOnlineURL(): string {
  const { appMainHome, appHost, appVersionCode } = runtimeConfig;
  const page = appMainHome.startsWith('http') ? appMainHome : `${appHost}/${appMainHome}`;
  const query = Object.entries({
    os: isMac ? 'macos' : 'stuwin',
    versionCode: appVersionCode ?? '',
    isVuv: 1,
    timestamp: Date.now(),
  });
  return `${page}?${query.map(pair => pair.map(encodeURIComponent).join('=')).join('&')}`;
}

/** The pages of a start; the online one carries the query of its launch link. */
export function pageListURL(argv: readonly string[]): HomePageList {
  BeforeClassLog.info('[课前页]：进入主进程的入参', argv.join(','));
  const link = argv.find(isLaunchLink);
  return {
    launch: renderProtocol.launch_new,
    offline: runtimeConfig.appOfflineMainHome,
    online: getOnlineURL() + launchQuery(link),
  };
}

export function isLaunchLink(argument: string): boolean {
  const scheme = runtimeConfig.appUrlScheme;
  return Boolean(scheme) && argument.startsWith(`${scheme}:`);
}

/** What a launch link adds to the home address: "&" and its query, or nothing. */
function launchQuery(link = ''): string {
  const query = link.split('?')[1];
  return query ? `&${query}` : '';
}

/** The service's public site has no home page for clients: they are sent to the main API host. */
export function swapHost(address: string): string {
  const { appHost } = runtimeConfig;
  return appHost.includes(endpoints.webSite) ? address.replace(appHost, () => apis.DREM) : address;
}

export const isErrorPage = (url: string): boolean => url.startsWith(renderProtocol.programError);

/** The offline home page, whichever of its views is shown: behind "#" its address tells that. */
export const isOfflineHome = (url: string): boolean =>
  url.split('#', 1)[0] === runtimeConfig.appOfflineMainHome;

/** The pages of the client that are shown while the home page can't be had. */
export const isStandIn = (url: string): boolean => isErrorPage(url) || isOfflineHome(url);
