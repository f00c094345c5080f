/** Requests of pages, and those that the main process makes with `netRequest`, pass here. */
import { inBackground } from '../../base/log/background';
import { HttpLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { runtimeConfig, studentAppConfig } from '../../config';
import { application, desktop, network } from '../../shell';
import type {
  BeforeRequestAnswer,
  HeadersReceivedAnswer,
  Network,
  Page,
  RequestDetails,
} from '../../shell/types';
import { SESSION_COOKIE } from '../../vocabulary';
import { HttpServer } from '../http-server';
import { localLoadManager } from '../modules/local-load-manager';
import { noteShownAddress } from '../rights';
import { originOf } from '../rights/service-pages';
import { doubleCloudCore } from '../rules/double-cloud-core';
import { CacheRecovery } from './cache-recovery';
import {
  adaptRequestHeaders,
  hasHostSessionAfter,
  removeRequestSource,
  toCrossSiteCookies,
  withSessionCopy,
} from './header-steps';
import { LocalPackageStep } from './local-package-step';
import { isDocumentRequest } from './request-kinds';
import { isPartOfService, isSentWithoutCookies, mayFetch, needsLookUp, withoutCookies } from './strangers';
import { unsafeBlock } from './unsafe-block';
import { createUrlSteps, NEED_REDIRECT, rewriteUrl, type UrlStep } from './url-steps';

export interface InterceptorDependencies {
  network: Pick<Network, 'hooks' | 'cookies'>;
  steps: readonly UrlStep[];
  headerSettings(): { appId: string; openPreview: boolean };
  detectURL(request: RequestDetails, url: string): Promise<void>;
  recovery: Pick<CacheRecovery, 'cacheError'>;
  /** Resource types whose completion is logged besides those of pages and calls. */
  httpLogType?: unknown;
}

export class RequestInterceptor {
  private readonly loggedTypes: readonly unknown[];
  /**
   * The new addresses of redirected requests, by request id. Such a request comes here a second time, and then passes
   * untouched.
   */
  private readonly redirectUrls = new Map<string, string>();
  private readonly followedPages = new WeakSet<Page>();

  constructor(private readonly dependencies: InterceptorDependencies) {
    const { httpLogType } = dependencies;
    this.loggedTypes = ['mainFrame', 'subFrame', 'xhr', ...(Array.isArray(httpLogType) ? httpLogType : [])];
  }

  /**
   * Until the chain is in place, requests pass as they are: only the client's own mark is removed, and strangers'
   * pages are limited.
   */
  initGuard(): void {
    const { hooks } = this.dependencies.network;
    hooks.onBeforeRequest(request => this.refuseStrangers(request));
    hooks.onBeforeSendHeaders(request => ({
      requestHeaders: withoutCookies(request, removeRequestSource(request.url, request.requestHeaders)),
    }));
  }

  initIntercept(): void {
    HttpLog.info('初始化请求拦截模块，日志收集策略', this.loggedTypes);
    const { hooks } = this.dependencies.network;
    hooks.onBeforeRequest(request => this.beforeRequest(request));
    hooks.onBeforeSendHeaders(request => {
      const allowedHeaders = withoutCookies(request, request.requestHeaders);
      const headers = adaptRequestHeaders(request, allowedHeaders, this.dependencies.headerSettings());
      return headers === request.requestHeaders ? {} : { requestHeaders: headers };
    });
    hooks.onHeadersReceived(response => {
      logRefusal(response);
      return this.adaptCookies(response);
    });
    hooks.onFailed(request => this.handleFailure(request));
    hooks.onCompleted(request => this.handleCompletion(request));
  }

  /** Notes what the page shows from now on. A request isn't enough: it may only save a file. */
  private followPage(page: Page): void {
    if (this.followedPages.has(page)) return;
    this.followedPages.add(page);
    page.on('did-navigate', url => noteShownAddress(page, url));
  }

  private refuseStrangers(request: RequestDetails): BeforeRequestAnswer {
    const { page, frame, resourceType } = request;
    if (page && resourceType === 'mainFrame') this.followPage(page);
    if (mayFetch(request)) return needsLookUp(request) ? { refuseNearby: true } : {};
    HttpLog.error(`[requestInterceptor - 拒绝外部页面的请求] - [${request.url}] - [${frame?.url}]`);
    return { cancel: true };
  }

  private beforeRequest(request: RequestDetails): BeforeRequestAnswer {
    const guardAnswer = this.refuseStrangers(request);
    if (guardAnswer.cancel) return guardAnswer;
    if (!isWebAddress(request.url) && !request.url.includes(NEED_REDIRECT)) return guardAnswer;
    if (
      this.redirectUrls.has(request.id) &&
      this.redirectUrls.get(request.id) === normalizeUrl(request.url)
    ) {
      this.redirectUrls.delete(request.id);
      return guardAnswer;
    }
    const url = rewriteUrl(this.dependencies.steps, request);
    inBackground('unsafe-address check', this.dependencies.detectURL(request, url));
    if (url === request.url) return guardAnswer;
    this.redirectUrls.set(request.id, normalizeUrl(url));
    return { redirectURL: url };
  }

  private async adaptCookies(
    response: RequestDetails & { responseHeaders: Record<string, string[]> },
  ): Promise<HeadersReceivedAnswer> {
    const { url, responseHeaders } = response;
    const setCookie = toCrossSiteCookies(responseHeaders);
    if (setCookie.length === 0) return {};
    const { cookies } = this.dependencies.network;
    inBackground('cookie flush', cookies.flush());
    const homeUrl = String(appState.getState(STATE.HOME.BEFORE_CLASS_BW_URL));
    // A stranger's page sends no session. The server may answer by beginning a new one, which isn't the student's.
    const isForStranger = !isDocumentRequest(response.resourceType) && isSentWithoutCookies(response);
    if (isForStranger || originOf(url) !== originOf(homeUrl)) return { setCookie };
    // Since a sign-in, the client has a copy of the home page's session, for the whole domain. The copy must change with
    // the session: a server that gets both may read only the copy. A single session is the service's own.
    const sessions = await cookies.get({ url, name: SESSION_COOKIE });
    // If the answer ends the session, the browser has already deleted the host's own, and only the copy is left.
    const hasCopy = sessions.length > 1 || appState.getState(STATE.USER.HAS_HOST_SESSION);
    const sessionCopy = hasCopy && sessions.find(({ domain }) => domain?.startsWith('.'));
    const hasHostSession = hasHostSessionAfter(setCookie, url, responseHeaders.date?.[0]);
    if (!sessionCopy || hasHostSession === undefined) return { setCookie };
    // Once the host's own session has ended, one for the whole domain is the service's own.
    appState.setState(STATE.USER.HAS_HOST_SESSION, hasHostSession);
    return { setCookie: withSessionCopy(setCookie, sessionCopy.domain!) };
  }

  private handleFailure(request: RequestDetails & { error: string; fromCache: boolean }): void {
    const { id, url, error, resourceType, fromCache } = request;
    const redirectUrl = this.redirectUrls.get(id);
    this.redirectUrls.delete(id);
    if (!isWebAddress(url)) return;
    if (!redirectUrl?.includes('preloadcached')) {
      HttpLog.error(
        `[requestInterceptor - 请求发生错误] - [${url}] - 错误信息 - [${error} --- ${resourceType} --- ${fromCache}]`,
      );
    }
    if (isPartOfService(request))
      inBackground('cache recovery', this.dependencies.recovery.cacheError(request));
  }

  private handleCompletion(request: RequestDetails & { status: number }): void {
    const { id, url, resourceType, referrer, status } = request;
    this.redirectUrls.delete(id);
    if (status >= 400 || !isWebAddress(url) || !this.loggedTypes.includes(resourceType)) return;
    HttpLog.info(
      `[requestInterceptor - 请求完成] - [${url} ${resourceType}, id=${id} referrer= {${referrer}}]`,
    );
  }
}

/**
 * Logs each request that a server refuses, and each file that a package lacks. Nothing else in the log tells why the service
 * doesn't have a student's answer, or why a page is empty. Called when the headers arrive: many pages don't read the text of a
 * refusal, and then the browser never reports the request as complete.
 */
function logRefusal({ url, resourceType, status }: RequestDetails & { status: number }): void {
  if (status >= 400)
    HttpLog.error(`[requestInterceptor - 请求被拒绝] - [${url} ${resourceType}] - ${status}`);
}

/** The address as it comes back: the browser encodes it and keeps the fragment to itself. */
const normalizeUrl = (url: string) => (URL.canParse(url) ? new URL(url).href : url).split('#', 1)[0]!;

const isWebAddress = (url: string) => /^https?:/i.test(url);

const localPackageStep = new LocalPackageStep(localLoadManager);

export const requestInterceptor = new RequestInterceptor({
  network,
  steps: createUrlSteps({
    appHost: () => studentAppConfig._get('appHost'),
    appId: () => studentAppConfig._get('appId'),
    localPort: () => HttpServer.getSafePort(),
    localPackage: (url, request) => localPackageStep.localStaticsMatch(url, request),
    replaceRules: url => doubleCloudCore._replaceRules(url),
    xunjian: Boolean(runtimeConfig.xunjian),
  }),
  headerSettings: () => ({
    appId: studentAppConfig._get('appId'),
    openPreview: Boolean(runtimeConfig.openPreview),
  }),
  detectURL: (request, url) => unsafeBlock.detectURL(request, url),
  recovery: new CacheRecovery({
    clearCaches: async () => {
      inBackground('compiled scripts', network.clearCodeCache());
      await Promise.all([network.clearCache(), network.clearHostResolverCache()]);
    },
    showErrorBox: (title, text) => desktop.showErrorBox(title, text),
    quit: () => application.quit(),
  }),
  httpLogType: runtimeConfig.httpLogType,
});
