/** What pages and the main process get from the network layer, in a real browser. */
import { mkdir, writeFile } from 'node:fs/promises';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { moduleHosts, peer as modulesPeer } from '../../service/peers/module-hosts';
import { settings, peer as settingsPeer } from '../../service/peers/settings';
import { type Peer, Service } from '../../service/server';
import { createSilenceFile } from '../../service/wav';
import type { Page } from '../../src/shell/types';
import { certificate } from '../support/certificate';
import { prepareShell } from '../support/client-shell';

const PAGES: Peer = {
  name: 'pages',
  routes: [
    { path: /^\/pages\/(.+)$/, answer: (_, match) => createHtmlAnswer(`<title>${match![1]}</title>`) },
    {
      path: '/school',
      answer: ({ query }) => ({
        status: query.size > 0 ? 302 : 200,
        headers: {
          location: '/school',
          'content-type': 'text/html',
          'set-cookie': `arguments=${query.size}; SameSite=Lax`,
        },
      }),
    },
    {
      path: '/sign-out',
      answer: () => ({
        status: 302,
        headers: { location: '/pages/welcome', 'set-cookie': 'session=; Path=/; Max-Age=0' },
      }),
    },
    { path: '/to-file', answer: ({ query }) => ({ status: 302, headers: { location: query.get('url')! } }) },
    {
      path: '/liveui/sign-out',
      answer: ({ query }) => ({
        status: 302,
        headers: {
          location: '/liveui/welcome',
          'set-cookie': `session=; Path=/; Max-Age=0${query.get('scope')}`,
        },
      }),
    },
    { path: '/liveui/led', answer: () => ({ status: 302, headers: { location: '/liveui/there' } }) },
    { path: /^\/liveui\//, answer: ({ host }) => ({ body: { host } }) },
  ],
};
const createHtmlAnswer = (body: string) => ({
  body: `<!doctype html>${body}`,
  headers: { 'content-type': 'text/html' },
});

const MODULE_FILES = {
  'index.html': `<!doctype html><link rel="stylesheet" href="css/a.css"><script src="js/a.js"></script><p>`,
  'js/a.js': 'globalThis.answer = 42',
  'css/a.css': 'p { width: 77px }',
};

let service: Service;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let clientNetwork: typeof import('../../src/network');
let page: Page;

/** Serves only the module's page, and drops all other requests, as if the server failed once the page is loaded. */
const moduleServer = createServer(certificate, (request, response) => {
  if (request.url?.startsWith('/static/fe/room/index.html')) response.end(MODULE_FILES['index.html']);
  else request.socket.destroy();
});

beforeAll(async () => {
  service = await new Service([settingsPeer, modulesPeer, PAGES]).start();
  await Promise.all([service.openHost('old'), service.openHost('new')]);
  await new Promise<void>(resolve => moduleServer.listen(0, '127.0.0.1', resolve));
  shell = await prepareShell({
    serviceUrl: service.origin,
    config: { pc_unsafe_block: 1, oskal_force: { pc_unsafe_block_showpage_combine: 1, pc_lorq_switch: 1 } },
    files: {
      'static/own/page.html': '<!doctype html><title>own</title><script src="part.js"></script>',
      'static/own/part.js': 'globalThis.part = 1',
      'dist-render/render/pages/unSafe/index.html': '<!doctype html><title>unsafe</title>',
    },
  });
  clientNetwork = await import('../../src/network');
  const { studentAppConfig } = await import('../../src/config');
  const { grayControl } = await import('../../src/settings/gray-control');
  const { application, windows } = shell;

  const { port } = moduleServer.address() as AddressInfo;
  application.appendSwitch('ignore-certificate-errors');
  application.appendSwitch('disable-web-security');
  application.appendSwitch(
    'host-resolver-rules',
    `MAP fronts.test 127.0.0.1:${port}, MAP *.test ${new URL(service.origin).host}`,
  );
  studentAppConfig._bootstrap();
  grayControl.setInitConfig();
  await clientNetwork.protocolManager._bootstrap();
  await application.start();
  clientNetwork.protocolManager._whenAppReady();
  clientNetwork.localLoadManager._initProtocol();
  await clientNetwork.doubleCloud.initLocalRules();
  clientNetwork.requestInterceptor.initIntercept();
  page = windows.create({ show: false }).page;
});
afterAll(async () => {
  moduleServer.close();
  await shell?.end();
  await service?.close();
});
beforeEach(() => {
  service.requests.length = 0;
});

const findRequests = (path: string) => service.requests.filter(request => request.path === path);
const hostOf = (name: string) => new URL(service.originOf(name)).host;

test('a request to an old host arrives once, at the host that the rules name', async () => {
  settings.beforeClassRules = { cfg: [{ domain: hostOf('new'), patterns: ['/liveui/'] }] };
  await new Promise(resolve => setTimeout(resolve, 600));
  await clientNetwork.doubleCloud.updateBeforeClassRules();

  await page.loadURL(`${service.origin}/pages/a`);
  const call = `fetch('${service.originOf('old')}/liveui/a', { method: 'POST', body: 'text' }).then(r => r.json())`;
  expect(await page.executeJavaScript(call)).toEqual({ host: 'new' });
  expect(findRequests('/liveui/a')).toMatchObject([
    { host: 'new', method: 'POST', body: 'text', headers: { na__qel_source__: 'velmora-student' } },
  ]);

  const { netRequest } = await import('../../src/base/http/net-request');
  const answer = await netRequest(`${service.originOf('old')}/liveui/b`, { method: 'GET' });
  expect(await answer.json()).toEqual({ host: 'new' });
  expect(findRequests('/liveui/b')).toHaveLength(1);
  expect(Object.keys(findRequests('/liveui/b')[0]!.headers)).not.toContain('m-cfbcgwb-qcvvzo-z2rks2');
});

test('a request that the rules move to another host keeps its cookies, even from a worker or after a redirect', async () => {
  settings.beforeClassRules = { cfg: [{ domain: 'spare.test', patterns: ['/liveui/'] }] };
  await new Promise(resolve => setTimeout(resolve, 600));
  await clientNetwork.doubleCloud.updateBeforeClassRules();
  await page.loadURL(`${service.origin}/pages/a`);
  await shell.network.cookies.set({ url: service.origin, name: 'session', value: 'kept' });
  const fetchScript = (path: string) =>
    `fetch('${service.origin}/liveui/${path}', { credentials: 'include' }).then(r => r.text())`;
  const fetchInWorkerScript = (path: string) => `new Promise(done => {
    const text = \`${fetchScript(path)}.then(postMessage, error => postMessage(String(error)))\`;
    new Worker(URL.createObjectURL(new Blob([text]))).onmessage = ({ data }) => done(data);
  })`;
  const receivedHeaders: Record<string, unknown> = {};
  for (const code of [
    fetchScript('there'),
    fetchScript('led'),
    fetchInWorkerScript('there'),
    fetchInWorkerScript('led'),
  ]) {
    service.requests.length = 0;
    await page.executeJavaScript(code);
    receivedHeaders[code] = findRequests('/liveui/there').map(({ headers }) => [
      headers.host,
      headers.cookie,
    ]);
  }
  expect(Object.values(receivedHeaders)).toEqual(Array(4).fill([['spare.test', 'session=kept']]));
});

test('after a sign-out that redirects, the next page no longer gets the session', async () => {
  await shell.network.cookies.set({ url: service.origin, name: 'session', value: 'old' });
  await page.loadURL(`${service.origin}/sign-out`);
  const sentCookies = ['/sign-out', '/pages/welcome'].map(path => findRequests(path)[0]?.headers.cookie);
  expect(sentCookies).toEqual(['session=old', undefined]);
});

test.each([
  ['its host alone', ''],
  ['the whole domain', '; Domain=school.test'],
])('a sign-out that redirects also ends a session for %s if the rules move both pages', async (_, scope) => {
  settings.beforeClassRules = { cfg: [{ domain: 'b.school.test', patterns: ['/liveui/'] }] };
  await new Promise(resolve => setTimeout(resolve, 600));
  await clientNetwork.doubleCloud.updateBeforeClassRules();
  const url = 'http://a.school.test/';
  const domain = scope && 'school.test';
  await shell.network.cookies.set({ url, domain, name: 'session', value: 'old' });
  await page.loadURL(`${url}liveui/sign-out?scope=${encodeURIComponent(scope)}`);
  const requests = ['/liveui/sign-out', '/liveui/welcome'].map(path => findRequests(path)[0]!);
  expect(requests.map(({ headers }) => [headers.host, headers.cookie])).toEqual([
    ['b.school.test', 'session=old'],
    ['b.school.test', undefined],
  ]);
});

test('an unsafe page is replaced, and the way back does not lead to it', async () => {
  settings.unsafe.hosts = ['unsafe.test'];
  await page.loadURL(`${service.origin}/pages/good`);
  await page.executeJavaScript(`location.href = 'http://unsafe.test/pages/bad'`);
  await vi.waitUntil(() => page.title === 'unsafe', { timeout: 10_000 });
  expect(page.url).toBe('vedozeroz://dist-render/render/pages/unSafe/index.html');
  page.goBack();
  await vi.waitUntil(() => page.title === 'good', { timeout: 10_000 });
});

test.each([
  ["a school's page", () => 'http://school.test'],
  ['a page of the service', () => service.origin],
])(
  '%s that removes unknown arguments opens, has its cookies, and keeps its state at a reload',
  async (_, getOrigin) => {
    await page.loadURL(`${getOrigin()}/school`);
    expect(await page.executeJavaScript('document.cookie')).toContain('arguments=0');
    const whenLoaded = new Promise<void>(resolve => page.once('did-finish-load', () => resolve()));
    await page.executeJavaScript(
      `history.pushState('mine', '', '/pages/step'); setTimeout(() => location.reload()); 1`,
    );
    await whenLoaded;
    expect(await page.executeJavaScript('history.state')).toBe('mine');
  },
);

test("the client's own pages see their query and fragment, reach the service, and no file outside the application", async () => {
  await page.loadURL('vedozeroz://static/own/page.html?a=1#/room');
  const pageFactsScript = '[document.title, part, location.search, location.hash, location.host]';
  expect(await page.executeJavaScript(pageFactsScript)).toEqual(['own', 1, '?a=1', '#/room', 'static']);
  const outsidePaths = ['%2e%2e/%2e%2e/%2e%2e/data', '..%2f..%2f..%2f..%2fetc/passwd', '/etc/passwd'];
  const statusesScript = `Promise.all(${JSON.stringify(outsidePaths)}.map(path =>
    fetch('vedozeroz://static/' + path).then(r => r.status)))`;
  expect(await page.executeJavaScript(statusesScript)).toEqual([404, 404, 404]);

  const call = `fetch('/*needredirect*/liveui/own').then(r => r.status)`;
  expect(await page.executeJavaScript(call)).toBe(200);
  expect(findRequests('/liveui/own')).toHaveLength(1);
});

test("the service's and the client's pages can read files of containers, and no other page can", async () => {
  const { APP_USER_LOCAL_TEMP_PATH } = await import('../../src/config');
  const path = join(APP_USER_LOCAL_TEMP_PATH, 'lecture.html');
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, '<!doctype html><title>lecture</title><script>title = document.title</script>');
  const fileUrl = clientNetwork.protocolConvert._localFile2ProtocolUrl(path, 'qelliveprotocol');
  const mappedUrl = fileUrl.replace(/^qelliveprotocol:\/\/([^/]+)/, 'https://$1.qelliveprotocol');
  const readScript = (url: string) => `fetch('${url}').then(r => r.text(), () => 'refused')`;
  const readInWorkerScript = `new Promise(done => {
    const text = \`${readScript(mappedUrl)}.then(postMessage)\`;
    new Worker(URL.createObjectURL(new Blob([text]))).onmessage = e => done(e.data);
  })`;
  const runAll = (...scripts: string[]) => page.executeJavaScript(`Promise.all([${scripts}])`);

  await page.loadURL(`${service.origin}/pages/own`);
  const lecture = expect.stringContaining('lecture');
  expect(await runAll(readScript(fileUrl), readScript(mappedUrl))).toEqual([lecture, lecture]);
  await page.loadURL(fileUrl);
  expect(await page.executeJavaScript('title')).toBe('lecture');

  const strangerUrl = 'http://stranger.test/pages/stranger';
  await page.loadURL(strangerUrl);
  expect(await runAll(readScript(fileUrl), readScript(mappedUrl), readInWorkerScript)).toEqual([
    'refused',
    'refused',
    'refused',
  ]);
  for (const url of [fileUrl, mappedUrl, `http://stranger.test/to-file?url=${encodeURIComponent(fileUrl)}`]) {
    await page.loadURL(strangerUrl);
    const whenRefused = new Promise<void>(resolve => page.once('did-fail-load', () => resolve()));
    await page.executeJavaScript(`setTimeout(() => { location.href = '${url}' }); 1`);
    await whenRefused;
    expect(await page.executeJavaScript('document.title')).not.toBe('lecture');
  }
});

test('a cached module loads its scripts and styles from the disk when its server fails', async () => {
  const { APP_USER_DATA_PATH } = await import('../../src/config');
  const { grayControl } = await import('../../src/settings/gray-control');
  const cacheFolder = join(APP_USER_DATA_PATH, 'preload');
  await writeFiles(join(cacheFolder, 'room/v1'), MODULE_FILES);
  const room = { localRoutes: [join(cacheFolder, 'room/v1/index.html')] };
  await writeFiles(cacheFolder, { 'prefix.json': JSON.stringify({ prefix_path: '/static/fe', room }) });
  grayControl.cacheVantorConfig({
    pcStudentGlobalConfig: '{"zorudurez":{"lorq":{"open":true,"modules":[]}}}',
  });
  moduleHosts.modules = {};
  await clientNetwork.localLoadManager.init();

  await page.loadURL('https://fronts.test/static/fe/room/index.html');
  expect(await page.executeJavaScript('[answer, document.querySelector("p").offsetWidth]')).toEqual([42, 77]);
});

test('a page can seek in a recording that belongs to courseware', async () => {
  const { APP_USER_LOCAL_TEMP_PATH } = await import('../../src/config');
  await writeFiles(join(APP_USER_LOCAL_TEMP_PATH, 'Courseware/app'), { '课 1.wav': createSilenceFile(600) });
  const { HttpServer } = clientNetwork;
  HttpServer.serverRestart();
  const address = () => new URL(`http://127.0.0.1:${HttpServer.getDefaultPort()}`);
  await expect.poll(() => HttpServer.serves(address())).toBe(true);
  await page.loadURL('https://fronts.test/static/fe/room/index.html');
  const seekScript = `new Promise((resolve, reject) => {
    const video = document.createElement('video');
    video.onerror = () => reject(new Error(video.error.message));
    video.onloadedmetadata = () => { video.currentTime = 500; };
    video.onseeked = () => resolve([video.seekable.end(0), video.currentTime]);
    video.src = 'https://cdn.test/x/courseware_local_app/课 1.wav';
  })`;
  expect(await page.executeJavaScript(seekScript)).toEqual([600, 500]);
});

test('a switch that changes in the service has its new value after the next fetch', async () => {
  const { grayControl } = await import('../../src/settings/gray-control');
  for (const value of [5, 6]) {
    settings.switches.rtcUseDOH1 = value;
    await grayControl.whenLogin(`user-${value}`);
    expect(grayControl.queryGrayConfig('rtcUseDOH1')).toBe(value);
  }
});

async function writeFiles(folder: string, files: Record<string, string | Uint8Array>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
}
