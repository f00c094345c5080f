import { expect, test, vi } from 'vitest';
import { FakePage } from '../../../test/support/fake-shell';
import { HttpLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { runtimeConfig } from '../../config';
import type { Cookie, Page, RequestDetails, RequestHooks, ResourceType } from '../../shell/types';
import { CacheRecovery } from './cache-recovery';
import { adaptRequestHeaders, toCrossSiteCookies } from './header-steps';
import { LocalPackageStep } from './local-package-step';
import { RequestInterceptor } from './request-interceptor';
import { createUrlSteps, rewriteUrl } from './url-steps';

const request = (url: string, resourceType: ResourceType = 'xhr', changes: Partial<RequestDetails> = {}) =>
  ({ id: '1', url, resourceType, referrer: '', page: null, frame: null, ...changes }) as RequestDetails;

const createSteps = (xunjian = false) =>
  createUrlSteps({
    appHost: () => 'https://app.test',
    appId: () => 'me',
    localPort: () => 8890,
    localPackage: () => undefined,
    replaceRules: url => (url.includes('/liveui/') ? url.replace('old.test', 'new.test') : undefined),
    xunjian,
  });

test.each<[ResourceType, string, string]>([
  ['xhr', 'https://old.test/liveui/a?b=1', 'https://new.test/liveui/a?b=1'],
  ['script', 'https://old.test/liveui/a.js', 'https://old.test/liveui/a.js'],
  ['other', 'https://old.test/liveui/call', 'https://new.test/liveui/call'],
  ['other', 'https://old.test/liveui/a.zip', 'https://old.test/liveui/a.zip'],
  ['xhr', 'https://old.test/liveui/a?pc_ignore_cloud_match=1&b=1', 'https://old.test/liveui/a?b=1'],
  ['xhr', 'https://old.test/*needredirect*/x/a?b#c', 'https://app.test/x/a?b#c'],
  ['xhr', 'vedozeroz://static/*needredirect*/x/a?b', 'https://app.test/x/a?b'],
  [
    'image',
    'https://h/p/courseware_local_app/pkg/a.png?t=1',
    'http://127.0.0.1:8890/Courseware/app/pkg/a.png?t=1',
  ],
  ['media', 'https://h/cocos_local_fe_resource/v.mp4', 'http://127.0.0.1:8890/Cocosfe/cocos-animation/v.mp4'],
  [
    'image',
    'http://127.0.0.1:8890/courseware_local_app/a.png',
    'http://127.0.0.1:8890/courseware_local_app/a.png',
  ],
  ['image', 'https://h//a//b.png', 'https://h/a/b.png'],
  ['image', 'https://h/a?u=https://x', 'https://h/a?u=https://x'],
  ['mainFrame', 'https://h/a', 'https://h/a?na__qel_source__=me'],
  ['subFrame', 'https://h/a?b=1#c', 'https://h/a?b=1&na__qel_source__=me#c'],
  ['mainFrame', 'https://h/a?na__qel_source__=you', 'https://h/a?na__qel_source__=you'],
])('a request (%s) to %s goes to %s', (type, url, expected) => {
  expect(rewriteUrl(createSteps(), request(url, type))).toBe(expected);
});

test('an inspection run marks the addresses of calls, but not of images', () => {
  expect(rewriteUrl(createSteps(true), request('https://old.test/liveui/a'))).toBe(
    'https://new.test/liveui/a?__xunjian__=1',
  );
  expect(rewriteUrl(createSteps(true), request('https://h/a?__xunjian__=1'))).toBe(
    'https://h/a?__xunjian__=1',
  );
  expect(rewriteUrl(createSteps(true), request('https://h/a.png', 'image'))).toBe('https://h/a.png');
});

const MAIN_PROCESS_HEADER = { 'm-cfbcgwb-qcvvzo-z2rks2': 'mainProcess' };

test.each([
  ['a page call', 'xhr', {}, { na__qel_source__: 'me' }, { 'X-Qel-Ctx-Tavlo-Preview': 'true' }],
  [
    'a marked page call',
    'xhr',
    { na__qel_source__: 'you' },
    { na__qel_source__: 'you' },
    { 'X-Qel-Ctx-Tavlo-Preview': 'true' },
  ],
  ['the main process', 'other', MAIN_PROCESS_HEADER, {}, { 'X-Qel-Ctx-Tavlo-Preview': 'true' }],
  ['a picture', 'image', {}, {}, {}],
] as const)(
  'adaptRequestHeaders sets the right marks for %s',
  (_, type, givenHeaders, sentHeaders, previewHeaders) => {
    const details = request('https://h/a', type);
    const headers = { accept: '*/*', ...givenHeaders };
    expect(adaptRequestHeaders(details, headers, { appId: 'me', openPreview: false })).toEqual({
      accept: '*/*',
      ...sentHeaders,
    });
    expect(adaptRequestHeaders(details, headers, { appId: 'me', openPreview: true })).toEqual({
      accept: '*/*',
      ...sentHeaders,
      ...previewHeaders,
    });
  },
);

test('toCrossSiteCookies adds SameSite=None to cookies, so that cross-site requests send them', () => {
  expect(toCrossSiteCookies({ 'Set-Cookie': ['a=1; Path=/', 'b=2; SameSite=None; Secure'] })).toEqual([
    'a=1; Path=/; SameSite=None; Secure',
    'b=2; SameSite=None; Secure',
  ]);
  expect(toCrossSiteCookies({})).toEqual([]);
});

function installInterceptor(step: (url: string) => string | undefined, storedCookies: Cookie[] = []) {
  const handlers: Record<string, (details: unknown) => unknown> = {};
  const hooks = new Proxy(
    {},
    {
      get: (_, name: string) => (handler: (details: unknown) => unknown) => {
        handlers[name] = handler;
      },
    },
  ) as RequestHooks;
  const detectURL = vi.fn(async () => {});
  const cacheError = vi.fn(async () => {});
  const interceptor = new RequestInterceptor({
    network: { hooks, cookies: { flush: async () => {}, get: async () => storedCookies } as never },
    steps: [step],
    headerSettings: () => ({ appId: 'me', openPreview: false }),
    detectURL,
    recovery: { cacheError },
  });
  interceptor.initGuard();
  const handleEarlyHeaders = handlers.onBeforeSendHeaders!;
  interceptor.initIntercept();
  return {
    beforeRequest: (details: RequestDetails) => handlers.onBeforeRequest!(details),
    fail: (details: RequestDetails) => handlers.onFailed!(details),
    complete: (details: object) => handlers.onCompleted!(details),
    receive: (details: object) => handlers.onHeadersReceived!(details),
    handleEarlyHeaders,
    detectURL,
    cacheError,
  };
}

test('a redirected request is not rewritten again, but the next one to the new address is checked', () => {
  const { beforeRequest, detectURL } = installInterceptor(url =>
    url.replace('old', 'new').replace('/b', '/c'),
  );
  expect(beforeRequest(request('https://old/b'))).toEqual({ redirectURL: 'https://new/c' });
  expect(beforeRequest(request('https://new/c'))).toEqual({});
  expect(detectURL).toHaveBeenCalledTimes(1);
  // The server redirects the same request to an address that the step changes, too.
  expect(beforeRequest(request('https://new/b'))).toEqual({ redirectURL: 'https://new/c' });
  expect(beforeRequest(request('https://new/b', 'xhr', { id: '2' }))).toEqual({
    redirectURL: 'https://new/c',
  });
  expect(beforeRequest(request('https://new/c', 'xhr', { id: '3' }))).toEqual({});
  expect(detectURL).toHaveBeenCalledTimes(4);
});

test('the log has one line for each request that is refused, as soon as its headers are there', async () => {
  const error = vi.spyOn(HttpLog, 'error').mockImplementation(() => {});
  const info = vi.spyOn(HttpLog, 'info').mockImplementation(() => {});
  const { receive, complete } = installInterceptor(url => url);
  info.mockClear();
  for (const status of [503, 200]) {
    const answer = { ...request('https://h/answer', 'xhr'), status, responseHeaders: {} };
    await receive(answer);
    expect(error).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/https:\/\/h\/answer.*503/));
    complete(answer);
  }
  expect(info).toHaveBeenCalledOnce();
  await receive({ ...request('file:///package/fence.png', 'image'), status: 404, responseHeaders: {} });
  expect(error).toHaveBeenLastCalledWith(expect.stringMatching(/fence\.png.*404/));
  vi.restoreAllMocks();
});

test('the mark of the main process is removed from headers, even before the interceptor is complete', () => {
  const { handleEarlyHeaders } = installInterceptor(url => url);
  const details = {
    ...request('https://h/a', 'other'),
    requestHeaders: { accept: '*/*', ...MAIN_PROCESS_HEADER },
  };
  expect(handleEarlyHeaders(details)).toEqual({ requestHeaders: { accept: '*/*' } });
});

test('a view that has shown courseware can no longer be led to another program on this computer', () => {
  const { beforeRequest } = installInterceptor(url => url);
  const page = new FakePage('view', {});
  const load = (url: string) =>
    beforeRequest(
      request(url, 'mainFrame', {
        method: 'GET',
        page,
        frame: { isMainFrame: true, url: HOME, otherUrls: [] },
      }),
    );
  expect(load(FILE)).toEqual({});
  // That was only a file to be saved.
  expect(load('http://127.0.0.1:88/')).toEqual({});
  page.emit('did-navigate', FILE);
  expect(load('http://127.0.0.1:88/')).toEqual({ cancel: true });
});

test("a new session of the home page's host also reaches the client's copy for the whole domain", async () => {
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, HOME);
  const hostCookie = { name: 'RIROVO', value: 'a', domain: 'www.school.test' };
  const domainCookie = { ...hostCookie, domain: '.school.test' };
  const cookieLines = [
    'RIROVO=b; Path=/',
    'RIROVO=c; Path=/forum',
    'RIROVO=d; Path=/; Domain=school.test',
  ].map(line => `${line}; SameSite=None`);
  const answer = { url: HOME, responseHeaders: { 'set-cookie': cookieLines } };
  expect(await installInterceptor(url => url, [hostCookie, domainCookie]).receive(answer)).toEqual({
    setCookie: [`${cookieLines[0]}; HttpOnly; Domain=.school.test`, ...cookieLines],
  });
  const frame = { isMainFrame: false, url: 'https://partner.example/', otherUrls: [HOME] };
  const picture = request(HOME, 'image', { frame });
  expect(
    await installInterceptor(url => url, [hostCookie, domainCookie]).receive({ ...picture, ...answer }),
  ).toEqual({
    setCookie: cookieLines,
  });
  // The service's own session for the whole domain is no copy.
  appState.setState(STATE.USER.HAS_HOST_SESSION, false);
  expect(await installInterceptor(url => url, [domainCookie]).receive(answer)).toEqual({
    setCookie: cookieLines,
  });
  // Nor does the copy stay when the host ends its session.
  appState.setState(STATE.USER.HAS_HOST_SESSION, true);
  // The browser may have refused a new one with "SameSite", which the client then stores.
  await installInterceptor(url => url, [domainCookie]).receive(answer);
  const otherAnswer = { url: HOME, responseHeaders: { 'set-cookie': ['theme=dark; Path=/'] } };
  await installInterceptor(url => url, [domainCookie]).receive(otherAnswer);
  const lastLine = 'RIROVO=; Path=/; Max-Age=0; SameSite=None';
  const lastAnswer = { url: HOME, responseHeaders: { 'set-cookie': [lastLine] } };
  expect(await installInterceptor(url => url, [domainCookie]).receive(lastAnswer)).toEqual({
    setCookie: [`${lastLine}; HttpOnly; Domain=.school.test`, lastLine],
  });
  // From then on, the service may have gone over to sessions for the whole domain.
  expect(await installInterceptor(url => url, [domainCookie]).receive(lastAnswer)).toEqual({
    setCookie: [lastLine],
  });
});

test("the copy also goes with the host's session if the computer's clock is ahead", async () => {
  appState.setState(STATE.HOME.BEFORE_CLASS_BW_URL, HOME);
  const copy = { name: 'RIROVO', value: 'a', domain: '.school.test' };
  const sentAt = Date.now() - 3 * 3_600_000;
  const renewal = `RIROVO=a; Path=/; Expires=${new Date(sentAt + 3_600_000).toUTCString()}; SameSite=None`;
  await installInterceptor(url => url, [{ ...copy, domain: 'www.school.test' }, copy]).receive({
    url: HOME,
    responseHeaders: { date: [new Date(sentAt).toUTCString()], 'set-cookie': [renewal] },
  });
  const lastLine = 'RIROVO=; Path=/; Max-Age=0; SameSite=None';
  const lastAnswer = { url: HOME, responseHeaders: { 'set-cookie': [lastLine] } };
  expect(await installInterceptor(url => url, [copy]).receive(lastAnswer)).toEqual({
    setCookie: [`${lastLine}; HttpOnly; Domain=.school.test`, lastLine],
  });
});

test("addresses of the client's own schemes are not rewritten", () => {
  const { beforeRequest } = installInterceptor(() => 'https://elsewhere');
  expect(beforeRequest(request('vedozeroz://static/a.html?u=http://x', 'mainFrame'))).toEqual({});
});

const HOME = `${runtimeConfig.appHost}/student/home`;
const FILE = 'qelliveprotocol://c/Users/a.html';

test.each([
  ['http://cdn.test/a.js', HOME, 'https://cdn.test/a.js'],
  ['http://cdn.test/a.js', FILE, 'https://cdn.test/a.js'],
  ['http://cdn.test/a.js', 'about:srcdoc', 'https://cdn.test/a.js'],
  ['http://127.0.0.1:88/a.js', HOME, 'http://127.0.0.1:88/a.js'],
  ['http://cdn.test/a.js', 'http://partner.example/', 'http://cdn.test/a.js'],
])('the script %s of the page %s is requested from %s', (url, pageUrl, expected) => {
  const frame = { isMainFrame: false, url: pageUrl, otherUrls: [HOME] };
  expect(rewriteUrl(createSteps(), request(url, 'script', { frame }))).toBe(expected);
});

test.each([
  ['the main process', null, false],
  ['a page of the service', [HOME], false],
  ['the container itself', [FILE], false],
  ['a page that the client has just opened', [''], false],
  ['a frame written by a page of the service', ['about:srcdoc', HOME], false],
  ['an untrusted page', ['https://stranger.example/a'], true],
  ['an untrusted frame in a page of the service', ['https://stranger.example/a', HOME], true],
  ['an empty frame of an untrusted page', ['', 'https://stranger.example/a'], true],
  ['a page of the service in an untrusted page', [HOME, 'https://stranger.example/a'], true],
])('container files for %s, from the frames %j, are refused: %s', (_, frames, isRefused) => {
  const { beforeRequest } = installInterceptor(url => url);
  const [url = '', ...otherUrls] = frames ?? [];
  const frame = frames && { isMainFrame: otherUrls.length === 0, url, otherUrls };
  const sender = { page: frames && ({} as Page), frame };
  expect(beforeRequest(request(FILE, 'xhr', sender))).toEqual(isRefused ? { cancel: true } : {});
});

test.each<[what: string, ResourceType, url: string, frames: string[], counts: boolean]>([
  ['the home page', 'mainFrame', HOME, [''], true],
  ['a script of the home page from another host', 'script', 'https://cdn.test/a.js', [HOME], true],
  [
    "a script of a stranger's frame",
    'script',
    'https://cdn.test/a.js',
    ['https://stranger.example/', HOME],
    false,
  ],
  ["a stranger's new frame", 'subFrame', 'https://stranger.example/', ['', HOME], false],
  ['a script of courseware', 'script', 'https://stranger.example/a.js', [FILE], false],
])(
  'an answer that fails counts as a damaged cache: %s (%s %s in %j): %s',
  (_, type, url, frames, isCounted) => {
    const { fail, cacheError } = installInterceptor(address => address);
    const [frameUrl = '', ...otherUrls] = frames;
    fail(request(url, type, { frame: { isMainFrame: otherUrls.length === 0, url: frameUrl, otherUrls } }));
    expect(cacheError).toHaveBeenCalledTimes(isCounted ? 1 : 0);
  },
);

test('assets are loaded from the local package only if their page was found to be cached', () => {
  const cache = {
    getPrefixPath: () => '/static/fe',
    getModuleCachedInfo: (url: string) => {
      const page = url.split('/').at(-1)!;
      return { module: 'm', moduleCached: true, page, pageCached: page === 'index.html' };
    },
    urlReplace: vi.fn((url: string) =>
      url.includes('missing') ? '' : url.replace('https', 'preloadcached'),
    ),
  };
  const step = new LocalPackageStep(cache);
  const page = {} as Page;
  const requestAsset = (name: string, frameUrl?: string) => {
    const url = `https://h/static/fe/m/js/${name}`;
    const sender = { page, frame: frameUrl ? { isMainFrame: true, url: frameUrl, otherUrls: [] } : null };
    return step.localStaticsMatch(url, request(url, 'script', sender));
  };
  const indexUrl = 'https://h/static/fe/m/index.html';
  const otherUrl = 'https://h/static/fe/m/other.html';

  expect(requestAsset('a.js', indexUrl)).toBeUndefined();
  for (const url of [indexUrl, otherUrl]) step.localStaticsMatch(url, request(url, 'mainFrame', { page }));
  expect(requestAsset('a.js', `${indexUrl}?x=1`)).toBe('preloadcached://h/static/fe/m/js/a.js');
  expect(requestAsset('a.js', indexUrl)).toBe('preloadcached://h/static/fe/m/js/a.js');
  expect(cache.urlReplace).toHaveBeenCalledTimes(1);
  expect(requestAsset('missing.js', indexUrl)).toBeUndefined();
  expect(requestAsset('a.js', otherUrl)).toBeUndefined();
  expect(requestAsset('a.js', 'https://h/elsewhere.html')).toBeUndefined();
  expect(requestAsset('a.js')).toBe('preloadcached://h/static/fe/m/js/a.js');
});

test('a damaged cache is cleared once, and again after a failure', async () => {
  const clearCaches = vi.fn(async () => {});
  const showErrorBox = vi.fn(async () => {});
  const quit = vi.fn();
  const recovery = new CacheRecovery({ clearCaches, showErrorBox, quit });
  const failure = { resourceType: 'script', error: 'net::ERR_CACHE_READ_FAILURE' } as const;

  clearCaches.mockRejectedValueOnce(new Error('busy'));
  await recovery.cacheError(failure);
  expect(showErrorBox).not.toHaveBeenCalled();

  await recovery.cacheError({ ...failure, resourceType: 'image' });
  for (const error of ['CACHE_AUTH_FAILURE_AFTER_READ', 'DNS_CACHE_INVALIDATION_IN_PROGRESS'])
    await recovery.cacheError({ ...failure, error: `net::ERR_${error}` });
  await Promise.all([recovery.cacheError(failure), recovery.cacheError(failure)]);
  expect(clearCaches).toHaveBeenCalledTimes(2);
  expect(showErrorBox).toHaveBeenCalledTimes(1);
  expect(quit).toHaveBeenCalledTimes(1);
});
