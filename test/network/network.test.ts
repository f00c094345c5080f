/** Tests the shell's `network` with a real browser: requests of pages and of the main process, and what they get. */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createSilenceFile } from '../../service/wav';
import { application, network, windows } from '../../src/shell';
import type { EngineSession } from '../../src/shell/engine/session';
import type { Page, RequestDetails, Window } from '../../src/shell/types';

const folder = mkdtempSync(join(tmpdir(), 'velmora-network-'));
const appFolder = join(folder, 'application');

/** Seconds of silence in the sound file: so many that the player skips the middle when it seeks. */
const SILENCE_SECONDS = 2000;

const sendHtml = (response: ServerResponse, body: string, headers: Record<string, string | string[]> = {}) =>
  response
    .writeHead(200, { 'content-type': 'text/html; charset=utf-8', ...headers })
    .end(`<!doctype html>${body}`);

/** Headers have one letter for each byte. */
const toByteText = (text: string) => Buffer.from(text).toString('latin1');

const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {
  '/page': (_, response) => sendHtml(response, '<title>page</title>'),
  '/breakout': (_, response) =>
    sendHtml(
      response,
      '<title>breakout</title><script>if (top !== self) top.location = self.location.href</script>',
    ),
  '/login': (_, response) =>
    sendHtml(response, '<script>first = document.cookie</script>', {
      'set-cookie': [
        'none=1; SameSite=None; Secure',
        'lax=1; SameSite=Lax',
        'absent=1',
        'hidden=1; HttpOnly; SameSite=Strict',
        toByteText('name=韩梅梅'),
      ],
      'x-frame-options': 'DENY',
      'content-security-policy': "frame-ancestors 'none'",
    }),
  '/cookie': (request, response) =>
    response.writeHead(200, { 'set-cookie': request.url!.split('?')[1] }).end(),
  '/referrer': (request, response) => response.end(request.headers.referer),
  '/away': (_, response) =>
    response.writeHead(302, { location: `${baseUrl.replace('localhost', '127.0.0.1')}/referrer` }).end(),
  '/passed-on': (_, response) =>
    response.writeHead(307, { location: `${baseUrl.replace('localhost', '127.0.0.1')}/echo` }).end(),
  '/calling': (_, response) =>
    sendHtml(
      response,
      '<script>fetch("/echo", { method: "PUT" }).then(async r => parent.postMessage(await r.json(), "*"))</script>',
    ),
  '/echo': async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    const { method, headers } = request;
    const { cookie = '', authorization: student, origin, 'x-mark': mark } = headers;
    response.end(JSON.stringify({ method, body, cookie, student, origin, mark }));
  },
  '/upload': async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const body = Buffer.concat(parts).toString();
    const { 'content-type': type = '' } = request.headers;
    const lengths = body
      .match(/(?<=^|\n)[a-z]+/g)
      ?.map(run => run.length)
      .filter(length => length > 1e6);
    response.end(JSON.stringify({ type: type.replace(/; boundary.*/, ''), lengths }));
  },
  '/two-messages': (_, response) =>
    sendHtml(response, '<script>for (const word of [1, 2]) parent.postMessage(word, "*")</script>'),
  '/worker.js': (_, response) => {
    // The client's scripts replace `Request`.
    const code = `onfetch = event => event.respondWith(new Response(
      '<title>' + Request + '</title>', { headers: { 'content-type': 'text/html' } }))`;
    response.writeHead(200, { 'content-type': 'text/javascript' }).end(code);
  },
  '/a.pdf': (_, response) =>
    response.writeHead(200, { 'content-type': 'application/pdf', 'x-frame-options': 'DENY' }).end('%PDF-1.4'),
  '/to-own': (_, response) =>
    response.writeHead(302, { location: 'vedozeroz://static/page.html?from=web' }).end(),
};
const server = createServer((request, response) =>
  (routes[request.url!.split('?')[0]!] ?? routes['/page']!)(request, response),
).listen(0, '127.0.0.1');

let baseUrl: string;
let window: Window;
let page: Page;

beforeAll(async () => {
  mkdirSync(join(appFolder, 'static'), { recursive: true });
  writeFileSync(
    join(appFolder, 'static/page.html'),
    '<!doctype html><title>own</title><script src="part.js"></script>',
  );
  writeFileSync(join(appFolder, 'static/part.js'), 'globalThis.part = document.currentScript.src');
  writeFileSync(
    join(appFolder, 'static/worker.js'),
    'fetch("vedozeroz://static/part.js").then(r => postMessage(r.status))',
  );
  writeFileSync(join(appFolder, 'static/frame.html'), '<script>parent.postMessage(0, "*")</script>');
  writeFileSync(join(appFolder, 'static/a.wav'), createSilenceFile(SILENCE_SECONDS));
  writeFileSync(join(folder, 'secret.txt'), 'secret');

  application.setPath('appData', join(folder, 'data'));
  application.appendSwitch('disable-web-security');
  application.appendSwitch('autoplay-policy', 'no-user-gesture-required');
  const privileges = { standard: true, secure: true };
  network.schemes.registerPrivileged([
    { scheme: 'vedozeroz', privileges },
    { scheme: 'brask', privileges },
    { scheme: 'disk', privileges: { ...privileges, folderOrigins: true } },
  ]);
  // A handler that checks nothing: only the standard form of the address keeps it inside its folder.
  const pathOf = (url: string) => join(appFolder, url.replace(/^\w+:\/\//, '').replace(/[?#].*$/, ''));
  for (const scheme of ['vedozeroz', 'disk'])
    network.schemes.handleFile(scheme, url => ({ path: pathOf(url) }));
  network.schemes.handleStream('brask', async url => ({
    headers: { 'content-type': 'text/plain' },
    data: url,
  }));
  network.allowFiles(join(appFolder, 'static'));
  await application.start();
  baseUrl = `http://localhost:${(server.address() as AddressInfo).port}`;
  window = windows.create({ show: false });
  const view = windows.createView();
  window.addView(view);
  page = view.page;
});

afterEach(() => {
  network.hooks.onBeforeRequest(null);
  network.hooks.onBeforeSendHeaders(null);
  network.hooks.onHeadersReceived(null);
  network.setOwnPages({ includes: () => true, domains: () => [] });
});

afterAll(async () => {
  const exitSpy = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  application.quit();
  await vi.waitUntil(() => exitSpy.mock.calls.length > 0, { timeout: 20_000 });
  exitSpy.mockRestore();
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
});

const run = <T>(code: string) => page.executeJavaScript<T>(code);

test("a page of the client's own scheme has its query, its hash and an origin of its own", async () => {
  await page.loadURL('vedozeroz://static/page.html?a=1#/room');
  expect(page.url).toBe('vedozeroz://static/page.html?a=1#/room');
  expect(await run('[location.host, location.search, location.hash, isSecureContext, part]')).toEqual([
    'static',
    '?a=1',
    '#/room',
    true,
    'https://static/part.js',
  ]);
  await run("localStorage.setItem('mine', 'yes')");
  await page.loadURL(`${baseUrl}/page`);
  expect(await run("localStorage.getItem('mine')")).toBeNull();
  await page.loadURL('vedozeroz://static/page.html');
  expect(await run("localStorage.getItem('mine')")).toBe('yes');
});

test('no way of writing ".." leads out of the application folder', async () => {
  await page.loadURL('vedozeroz://static/page.html');
  const ways = [
    '../secret.txt',
    '../../secret.txt',
    '%2e%2e/%2e%2e/secret.txt',
    '..%2f..%2fsecret.txt',
    '..\\..\\secret.txt',
  ];
  const statuses = await run(
    `Promise.all(${JSON.stringify(ways)}.map(way => fetch('vedozeroz://static/' + way).then(r => r.status)))`,
  );
  expect(statuses).toEqual(ways.map(() => 404));
});

test("web pages can load addresses of the client's schemes as scripts, by fetch and as workers", async () => {
  await page.loadURL(`${baseUrl}/page`);
  const load = (tag: string, url: string) =>
    run(`new Promise(done => { const e = document.createElement('${tag}'); e.onload = e.onloadedmetadata = () => done('loaded');
      e.onerror = () => done('failed'); e.src = '${url}'; document.head.append(e); })`);
  expect(await load('script', 'vedozeroz://static/part.js')).toBe('loaded');
  expect(await run("fetch('brask://box/a?b').then(r => r.text())")).toBe('brask://box/a?b');
  expect(await run("fetch(new Request('brask://box/c')).then(r => r.text())")).toBe('brask://box/c');
  expect(
    await run(
      "new Promise(done => { new Worker('vedozeroz://static/worker.js').onmessage = e => done(e.data) })",
    ),
  ).toBe(200);
});

test("a page can navigate to an address of the client's scheme by script and by a server's redirect", async () => {
  for (const [startScript, endUrl] of [
    [
      "location.href = 'vedozeroz://static/page.html?by=script#x'",
      'vedozeroz://static/page.html?by=script#x',
    ],
    [`location.href = '${baseUrl}/to-own'`, 'vedozeroz://static/page.html?from=web'],
  ] as const) {
    await page.loadURL(`${baseUrl}/page`);
    await run(`setTimeout(() => { ${startScript} })`);
    await vi.waitUntil(() => page.url === endUrl, { timeout: 20_000 });
    await vi.waitUntil(() => !page.isLoading, { timeout: 20_000 });
    expect(await run('document.title')).toBe('own');
  }
});

test.each([
  ['vedozeroz', 'https://static'],
  ['disk', 'https://static--[0-9a-f]{16}.disk'],
])('many frames that open addresses of %s at once all load, and share one origin', async (scheme, origin) => {
  await page.loadURL(`${baseUrl}/page`);
  const failedUrls: string[] = [];
  const stop = page.on('did-fail-load', ({ url }) => failedUrls.push(url));
  const origins = await run<string[]>(`new Promise(done => {
    const origins = [];
    addEventListener('message', ({ origin }) => origins.push(origin) === 12 && done(origins));
    for (let n = 0; n < 12; n++) {
      const address = '${scheme}://static/frame.html?' + n;
      if (n % 3 === 0) {
        document.body.insertAdjacentHTML('beforeend', '<p><iframe src="' + address + '"></iframe></p>');
        continue;
      }
      const frame = document.createElement('iframe');
      if (n % 3 === 1) frame.src = address;
      else frame.setAttribute('src', address);
      document.body.append(frame);
    }
  })`);
  stop();
  expect(failedUrls).toEqual([]);
  expect(new Set(origins).size).toBe(1);
  expect(origins[0]).toMatch(new RegExp(`^${origin}$`));
});

test("many frames of the client's schemes load in a frame whose `contentWindow` was read before it loaded", async () => {
  await page.loadURL(`${baseUrl}/page`);
  const failedUrls: string[] = [];
  const stop = page.on('did-fail-load', ({ url }) => failedUrls.push(url));
  await run(`
    heard = 0;
    const frame = document.createElement('iframe');
    frame.src = '${baseUrl}/page';
    document.body.append(frame);
    const kept = frame.contentWindow;
    frame.onload = () => {
      kept.addEventListener('message', () => (heard += 1));
      const text = '<iframe src="vedozeroz://static/frame.html"></iframe>'.repeat(12);
      kept.document.body.insertAdjacentHTML('beforeend', text);
    };
    1`);
  // On a busy computer a frame may load twice.
  await expect.poll(() => run('heard')).toBeGreaterThanOrEqual(12);
  stop();
  expect(failedUrls).toEqual([]);
});

test("a newer load replaces a navigation to an address of the client's scheme", async () => {
  for (const waitMs of [0, 5, 10, 15, 20, 25, 30, 40]) {
    await page.loadURL(`${baseUrl}/page`);
    await run("setTimeout(() => { location.href = 'vedozeroz://static/page.html' }); 1");
    await new Promise(resolve => setTimeout(resolve, waitMs));
    await page.loadURL(`${baseUrl}/page?newer`);
  }
});

test.each(['https', 'own', 'file'])('a page can seek in media from an address of kind %s', async kind => {
  await page.loadURL('vedozeroz://static/page.html');
  const fileUrl = pathToFileURL(join(appFolder, 'static/a.wav')).href;
  const url = { https: 'a.wav', own: 'vedozeroz://static/a.wav', file: fileUrl }[kind];
  const whenSeeked = run(`new Promise((done, fail) => {
    const audio = new Audio('${url}');
    audio.onerror = () => fail(new Error(audio.error.message));
    audio.onloadedmetadata = () => { audio.currentTime = 1900; };
    audio.onseeked = () => done([Math.round(audio.duration), audio.currentTime]);
    setTimeout(() => fail(new Error('never sought')), 20_000);
  })`);
  expect(await whenSeeked).toEqual([SILENCE_SECONDS, 1900]);
});

test('local files are shown from allowed folders only', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const read = (path: string) =>
    run(`fetch('${pathToFileURL(path).href}').then(async r => r.ok ? r.text() : r.status, () => 'failed')`);
  expect(await read(join(appFolder, 'static/part.js'))).toContain('globalThis.part');
  expect(await read(join(folder, 'secret.txt'))).toBe(404);
});

test('a request that a hook redirects keeps its method, body and id, and arrives once', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const seenRequests: RequestDetails[] = [];
  network.hooks.onBeforeRequest(details => {
    seenRequests.push(details);
    return details.url.includes('/old') ? { redirectURL: details.url.replace('/old', '/echo') } : {};
  });
  network.hooks.onBeforeSendHeaders(({ requestHeaders }) => ({
    requestHeaders: { ...requestHeaders, 'X-Mark': 'on' },
  }));
  const answer = await run(`fetch('/old?a', { method: 'POST', body: '学生' }).then(r => r.json())`);
  expect(answer).toMatchObject({ method: 'POST', body: '学生', mark: 'on' });
  expect(seenRequests.map(({ url }) => url)).toEqual([`${baseUrl}/old?a`, `${baseUrl}/echo?a`]);
  expect(new Set(seenRequests.map(({ id }) => id)).size).toBe(1);
  expect(seenRequests[0]).toMatchObject({
    resourceType: 'xhr',
    page,
    frame: { isMainFrame: true, url: `${baseUrl}/page` },
  });

  seenRequests.length = 0;
  const response = await network.request({ url: `${baseUrl}/old?b`, method: 'POST', body: 'main' });
  expect(await response.json()).toMatchObject({ method: 'POST', body: 'main', mark: 'on' });
  expect(seenRequests.map(({ url, page }) => [url, page])).toEqual([
    [`${baseUrl}/old?b`, null],
    [`${baseUrl}/echo?b`, null],
  ]);
});

test('a page stays when it opens a PDF, which is saved', async () => {
  const browser = (windows as never as { getBrowser(): EngineSession }).getBrowser();
  await browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: folder });
  await page.loadURL(`${baseUrl}/page`);
  const failures: string[] = [];
  const stop = page.on('did-fail-load', ({ description }) => failures.push(description));
  await run(`setTimeout(() => { location.href = '/a.pdf'; }); 1`);
  await expect.poll(() => existsSync(join(folder, 'a.pdf'))).toBe(true);
  stop();
  expect(failures).toEqual(['ERR_ABORTED']);
  expect(await run('document.title')).toBe('page');
});

test('a page that tries to break out of a frame is shown, and not loaded again and again', async () => {
  let loadCount = 0;
  network.hooks.onBeforeRequest(({ resourceType }) => {
    if (resourceType === 'mainFrame') loadCount += 1;
    return {};
  });
  await page.loadURL(`${baseUrl}/breakout`).catch(() => {});
  await new Promise(resolve => setTimeout(resolve, 1500));
  expect([loadCount, await run('document.title')]).toEqual([2, 'breakout']);
});

test('a page gets all messages of a frame that it removes at the first one', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const whenReceived = run(`new Promise(done => {
    const heard = [];
    const frame = document.createElement('iframe');
    addEventListener('message', ({ data }) => {
      if (typeof data !== 'number') return;
      heard.push(data);
      frame.remove();
      setTimeout(done, 500, heard);
    });
    frame.src = '${baseUrl.replace('localhost', '127.0.0.1')}/two-messages';
    document.body.append(frame);
  })`);
  expect(await whenReceived).toEqual([1, 2]);
});

test("a monitoring library finds the browser's own `fetch`, in the page or in a frame that it removes", async () => {
  await page.loadURL(`${baseUrl}/page`);
  const answer = await page.executeJavaScript(`{
    const frame = document.head.appendChild(document.createElement('iframe'));
    const { fetch: other } = frame.contentWindow;
    frame.remove();
    other.call(window, new URL('/echo', location), { method: 'POST', body: 'report' }).then(answer => answer.json());
  }`);
  expect(answer).toMatchObject({ body: 'report' });
  expect(await page.executeJavaScript('fetch.toString()')).toBe('function fetch() { [native code] }');
});

test('a page sees none of the file dialogs that the engine refuses to frames', async () => {
  await page.loadURL(`${baseUrl}/page`);
  expect(await run(`Object.getOwnPropertyNames(window).filter(name => /^show.*Picker$/.test(name))`)).toEqual(
    [],
  );
});

test('an older page can set its domain, also in its text editor, and post a form to the top window', async () => {
  await page.loadURL(`${baseUrl}/page`);
  await run(`document.domain = 'localhost';
    document.body.innerHTML = '<iframe></iframe><form method="post" target="_top" action="/echo"><input name="a" value="1"></form>';
    frames[0].document.domain = document.domain;
    setTimeout(() => document.forms[0].submit()); 1`);
  await expect.poll(() => run('document.body.innerText')).toContain('"method":"POST","body":"a=1"');
});

const FORM_SCRIPT = `(() => {
  const form = new FormData();
  form.append('film', new Blob([text], { type: 'video/webm;codecs=vp8' }), 'film.webm');
  form.append('title', 'holiday');
  form.set('picture', new File([text], 'picture.png', { type: 'image/png' }));
  return form;
})()`;
const postScript = (body: string) => `new Promise((done, fail) => {
  const request = new XMLHttpRequest();
  request.open('POST', '/moved');
  request.onload = () => done(JSON.parse(request.responseText));
  request.onerror = fail;
  request.send(${body});
})`;
test.each([
  ['a text', postScript('text'), 'text/plain;charset=UTF-8', 1],
  [
    'a recording',
    postScript(`new Blob([text], { type: 'video/webm;codecs=vp8' })`),
    'video/webm;codecs=vp8',
    1,
  ],
  ['a form', postScript(FORM_SCRIPT), 'multipart/form-data', 2],
  [
    'a recording by fetch',
    `fetch('/moved', { method: 'POST', body: new Blob([text], { type: 'video/webm' }) }).then(r => r.json())`,
    'video/webm',
    1,
  ],
  [
    'a form by fetch',
    `fetch('/moved', { method: 'POST', body: ${FORM_SCRIPT} }).then(r => r.json())`,
    'multipart/form-data',
    2,
  ],
])(
  '%s of some megabytes arrives whole after a redirect by a hook, and its body is not sent to the shell',
  async (_, code, type, partCount) => {
    await page.loadURL(`${baseUrl}/page`);
    network.hooks.onBeforeRequest(({ url }) => ({ redirectURL: url.replace('/moved', '/upload') }));
    const { session } = page as never as { session: EngineSession };
    /** Whether the engine has sent the body to the shell: `engine/pipe.ts` replaces a large body by an empty text. */
    const wereBodiesSent: boolean[] = [];
    session.on('Fetch.requestPaused', ({ request }) => wereBodiesSent.push(request.postData === ''));
    await run(`text = 'x'.repeat(3e6); 0`);
    expect(await run(code)).toEqual({ type, lengths: Array(partCount).fill(3e6) });
    expect(new Set(wereBodiesSent)).toEqual(new Set([false]));
    const countFilesScript = `new Promise((done, fail) => webkitRequestFileSystem(0, 1, ({ root }) =>
    root.createReader().readEntries(entries => done(entries.length), fail), fail))`;
    await vi.waitUntil(async () => (await run(countFilesScript)) === 0);
  },
);

test('a large upload that is aborted at once is never sent', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const requestedUrls: string[] = [];
  network.hooks.onBeforeRequest(({ url }) => {
    requestedUrls.push(url);
    return {};
  });
  const events = await run(`new Promise(done => {
    const heard = [];
    const request = new XMLHttpRequest();
    request.onabort = request.onload = request.onloadend = ({ type }) => heard.push(type);
    request.open('POST', '/first');
    request.send('x'.repeat(3e6));
    request.abort();
    request.open('POST', '/second');
    request.onload = () => done(heard);
    request.send('x'.repeat(3e6));
  })`);
  expect(events).toEqual(['abort', 'loadend']);
  expect(requestedUrls).toEqual([`${baseUrl}/second`]);
});

test('a request that a hook redirects to another host keeps its authorization header and its cookies', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const elsewhereUrl = `${baseUrl.replace('127.0.0.1', 'localhost')}/echo`;
  network.hooks.onBeforeRequest(({ url }) => (url.includes('/old') ? { redirectURL: elsewhereUrl } : {}));
  await network.cookies.set({ url: baseUrl, name: 'session', value: 'old' });
  await network.cookies.set({ url: baseUrl, name: 'class', value: '3' });
  await network.cookies.set({ url: elsewhereUrl, name: 'session', value: 'new' });
  const answer = await run<{ cookie: string }>(
    `fetch('/old', { headers: { authorization: 'student 7' } }).then(r => r.json())`,
  );
  await network.cookies.clear();
  expect(answer).toMatchObject({ student: 'student 7' });
  expect(answer.cookie.split('; ').toSorted()).toEqual(['class=3', 'session=new']);
});

test('a document that a hook redirects keeps its hash and shows its new address', async () => {
  network.hooks.onBeforeRequest(({ url, resourceType }) =>
    resourceType === 'mainFrame' && !url.includes('id=') ? { redirectURL: `${url}?id=7` } : {},
  );
  await page.loadURL(`${baseUrl}/moved#/room`);
  expect(await run('location.search + location.hash')).toBe('?id=7#/room');
});

test('cookies of every kind that the service sets are sent by views and by the main process', async () => {
  await page.loadURL(`${baseUrl}/login`);
  const sortCookies = (text: string) => text.split('; ').toSorted();
  expect(sortCookies(await run('first'))).toEqual(['absent=1', 'lax=1', 'name=韩梅梅', 'none=1']);
  await run("document.cookie = 'script=李雷; path=/; SameSite=Lax'");
  const allCookies = ['absent=1', 'hidden=1', 'lax=1', 'name=韩梅梅', 'none=1', 'script=李雷'].map(
    toByteText,
  );
  expect(sortCookies((await run<{ cookie: string }>("fetch('/echo').then(r => r.json())")).cookie)).toEqual(
    allCookies,
  );
  expect(sortCookies((await (await network.request({ url: `${baseUrl}/echo` })).json()).cookie)).toEqual(
    allCookies,
  );

  await network.cookies.set({
    url: baseUrl,
    name: 'main',
    value: '2',
    sameSite: 'no_restriction',
    secure: true,
  });
  expect(await run('document.cookie')).toContain('main=2');
  await network.cookies.remove(baseUrl, 'main');
  expect(await run('document.cookie')).not.toContain('main=2');
  await network.cookies.clear();
  expect(await network.cookies.get({ url: baseUrl })).toEqual([]);
});

test('a hook changes cookies before the page can see them', async () => {
  network.hooks.onHeadersReceived(({ responseHeaders }) => ({
    setCookie: responseHeaders['set-cookie']?.map(line => line.replace('=1', '=改了')),
  }));
  await page.loadURL(`${baseUrl}/login`);
  expect(await run('first')).toContain('lax=改了');
});

test('scripts find the cookies of the answers that they have just got, also of many at once', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const results = await run(`Promise.all(Array.from({ length: 100 }, async (_, n) => {
    await fetch('/cookie?n' + n + '=1;SameSite=Lax');
    return document.cookie.includes('n' + n + '=1');
  }))`);
  expect(results).not.toContain(false);
});

test('an answer begins a new session, unless the page has called without cookies', async () => {
  const elsewhereUrl = baseUrl.replace('localhost', '127.0.0.1');
  network.hooks.onBeforeRequest(({ url }) =>
    url.includes('moved') ? { redirectURL: url.replace(`${baseUrl}/moved`, `${elsewhereUrl}/cookie`) } : {},
  );
  network.hooks.onHeadersReceived(({ responseHeaders }) => ({
    setCookie: responseHeaders['set-cookie']?.map(line => `${line}; SameSite=None; Secure`),
  }));
  await network.cookies.clear();
  await page.loadURL(`${baseUrl}/page`);
  await run("fetch('/cookie?session=own')");
  await run("fetch('/cookie?session=new', { credentials: 'omit' })");
  await run("fetch('/moved?session=there')");
  const cookieScope = { name: 'session', secure: true, sameSite: 'no_restriction' };
  expect(await network.cookies.get({ url: baseUrl })).toMatchObject([{ ...cookieScope, value: 'own' }]);
  expect(await network.cookies.get({ url: elsewhereUrl })).toMatchObject([
    { ...cookieScope, value: 'there' },
  ]);
});

test('another host to which a server redirects a call learns only the origin of the page', async () => {
  network.hooks.onBeforeSendHeaders(({ requestHeaders }) => ({ requestHeaders }));
  await page.loadURL(`${baseUrl}/page`);
  const referrers = await run(
    "Promise.all(['/referrer', '/away'].map(async to => (await fetch(to)).text()))",
  );
  expect(referrers).toEqual([`${baseUrl}/page`, `${baseUrl}/`]);
});

test('a server learns from which site a POST request comes', async () => {
  const elsewhereUrl = baseUrl.replace('localhost', '127.0.0.1');
  const fetchOrigin = (url: string) =>
    run(`fetch('${url}', { method: 'POST' }).then(async answer => (await answer.json()).origin)`);
  for (const isOwn of [true, false]) {
    network.setOwnPages({ includes: () => isOwn, domains: () => [] });
    await page.loadURL(`${baseUrl}/page`);
    expect(await fetchOrigin('/echo')).toBe(baseUrl);
    expect(await fetchOrigin(`${elsewhereUrl}/echo`)).toBe(isOwn ? undefined : baseUrl);
    // Servers refuse "null", and the wrong site even more.
    expect(await fetchOrigin('/passed-on')).toBeUndefined();
  }
  const sandboxAnswer = run(`new Promise(done => {
    onmessage = event => done(event.data);
    document.body.innerHTML = '<iframe sandbox="allow-scripts" src="/calling"></iframe>';
  })`);
  expect(await sandboxAnswer).not.toHaveProperty('origin');
  const partingOrigins: unknown[] = [];
  network.hooks.onBeforeSendHeaders(({ url, requestHeaders }) => {
    if (url.endsWith('/parting')) partingOrigins.push(requestHeaders.Origin);
    return {};
  });
  await run("onpagehide = () => navigator.sendBeacon('/parting')");
  await page.loadURL(`${elsewhereUrl}/page`);
  await vi.waitFor(() => expect(partingOrigins[0]).toBe(baseUrl), { timeout: 5000 });
});

test("a service worker answers again after its pages' process has died, with the client's scripts in it", async () => {
  network.setOwnPages({ includes: () => true, domains: () => ['localhost'] });
  const url = `${baseUrl.replace('localhost', 'worker.localhost')}/page`;
  await page.loadURL(url);
  await run(
    `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 1)`,
  );
  await page.loadURL(url);
  const title = await run('document.title');
  expect(title).not.toContain('Request');
  const whenGone = new Promise(resolve => page.once('process-gone', resolve));
  process.kill(await page.getOSProcessId(), 'SIGKILL');
  await whenGone;
  await page.loadURL(url);
  expect(await run('document.title')).toBe(title);
});

test('failed requests are reported with the name of their error', async () => {
  await page.loadURL(`${baseUrl}/page`);
  const failures: string[] = [];
  network.hooks.onFailed(({ url, error }) => failures.push(`${url} ${error}`));
  network.hooks.onBeforeRequest(({ url }) => ({ cancel: url.includes('blocked') }));
  await run("Promise.allSettled([fetch('http://127.0.0.1:9/a'), fetch('/blocked')])");
  await vi.waitUntil(() => failures.length === 2, { timeout: 20_000 });
  expect(failures.toSorted()).toEqual([
    expect.stringMatching(/^http:\/\/127\.0\.0\.1:9\/a net::ERR_/),
    expect.stringMatching(/blocked net::ERR_BLOCKED_BY_CLIENT/),
  ]);
});

test('caches are cleared on request', async () => {
  await network.clearCache();
  await network.clearHostResolverCache();
  await network.clearCodeCache();
  expect(windows.all()).toEqual([window]);
});
