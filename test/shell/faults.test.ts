import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { click, hover } from '../../driver/input';
import { createDeferred } from '../../src/base/tools/deferred';
import type { EngineSession } from '../../src/shell/engine/session';
import type { ShellPage } from '../../src/shell/pages/page';
import type { Page, PageEvents, View, Window } from '../../src/shell/types';
import { listBrowserPids } from '../support/browser-leftovers';
import { createFolder, type RealShell, startRealShell } from '../support/real-shell';

let real: RealShell;
let window: Window;

beforeAll(async () => {
  real = await startRealShell();
  window = real.shell.windows.create({ width: 600, height: 400 });
});
// The page is loaded anew, whatever the test before has broken.
beforeEach(() => window.page.loadURL(real.servePage('own')));
afterAll(() => real[Symbol.asyncDispose]());

async function addView(host: string): Promise<View> {
  const view = real.shell.windows.createView();
  view.setBounds({ x: 0, y: 0, width: 200, height: 200 });
  window.addView(view);
  await view.page.loadURL(real.servePage('<title>view</title>', host));
  return view;
}

const nextEvent = <K extends keyof PageEvents>(page: Page, eventName: K) =>
  new Promise<PageEvents[K]>(resolve => page.once(eventName, (...args) => resolve(args)));

test('a view that crashes reports it and can load again, and the other views keep running', async () => {
  const [firstView, secondView, thirdView] = [
    await addView('one.localhost'),
    await addView('two.localhost'),
    await addView('three.localhost'),
  ];
  const whenCrashed = nextEvent(secondView!.page, 'process-gone');
  const whenFailed = secondView!.page.executeJavaScript('new Promise(() => {})').catch(error => error.kind);
  const { session } = secondView!.page as never as { session: { send(method: string): Promise<unknown> } };
  session.send('Page.crash').catch(() => {});
  expect((await whenCrashed)[0].reason).toBe('crashed');
  expect(await whenFailed).toBe('crashed');
  await expect(secondView!.page.executeJavaScript('1')).rejects.toMatchObject({ kind: 'crashed' });
  expect(await firstView!.page.executeJavaScript('document.title')).toBe('view');
  expect(await thirdView!.page.executeJavaScript('document.title')).toBe('view');
  expect(await window.page.executeJavaScript('1 + 1')).toBe(2);
  await secondView!.page.loadURL(secondView!.page.url);
  expect(await secondView!.page.executeJavaScript('document.title')).toBe('view');
  for (const view of [firstView, secondView, thirdView]) view!.destroy();
});

test('a page that crashes in its first moments rejects its load, and a script that waits for it', async () => {
  const view = real.shell.windows.createView();
  window.addView(view);
  const whenFailed = view.page.loadURL(real.servePage('', 'young.localhost')).catch(error => error.kind);
  const whenScriptFailed = view.page.executeJavaScript('1').catch(error => error.kind);
  const { page } = view as never as { page: { session?: { send(method: string): Promise<unknown> } } };
  await expect.poll(() => page.session, { interval: 1 }).toBeTruthy();
  page.session!.send('Page.crash').catch(() => {});
  expect(await whenFailed).toBe('crashed');
  expect(await whenScriptFailed).toBe('crashed');
  view.destroy();
});

test('a page that hangs is reported, and another page can replace it', async () => {
  const view = await addView('loop.localhost');
  const { windows } = real.shell;
  const originalLimit = windows.busyLimitMs;
  windows.busyLimitMs = 300;
  const whenBusy = nextEvent(view.page, 'unresponsive');
  const whenFree = nextEvent(view.page, 'responsive');
  const busyLoopScript = 'for (const end = Date.now() + 4000; Date.now() < end;);';
  view.page.executeJavaScript(busyLoopScript).catch(() => {});
  await whenBusy;
  await whenFree;
  windows.busyLimitMs = originalLimit;
  view.page.executeJavaScript('for (;;);').catch(() => {});
  await view.page.loadURL(real.servePage('<title>after</title>', 'loop.localhost'));
  expect(await view.page.executeJavaScript('document.title')).toBe('after');
  view.destroy();
});

/** Loads the page, or another one in its place. The document doesn't come until the returned function is called. */
async function startLoading(page: Page, url = page.url): Promise<() => void> {
  const { hooks } = real.shell.network;
  const { promise, resolve } = createDeferred();
  hooks.onBeforeRequest(() => promise.then(() => ({})));
  page.loadURL(url).catch(() => {});
  await expect.poll(() => (page as ShellPage).isWaitingForDocument).toBe(true);
  hooks.onBeforeRequest(null);
  return resolve;
}

test('scripts run in a page if the process of the one before has died while it was on its way', async () => {
  const view = await addView('before.localhost');
  const { page } = view;
  const processId = await page.getOSProcessId();
  const continueLoading = await startLoading(page, real.servePage('<title>after</title>', 'after.localhost'));
  const whenCrashed = nextEvent(page, 'process-gone');
  process.kill(processId, 'SIGKILL');
  await whenCrashed;
  const whenLoaded = nextEvent(page, 'did-finish-load');
  continueLoading();
  await whenLoaded;
  expect(await page.executeJavaScript('document.title')).toBe('after');
  view.destroy();
});

test('a page that hangs while it reloads can be replaced, too', async () => {
  const [view, neighbour] = [await addView('anew.localhost'), await addView('anew.localhost')];
  expect(await view.page.getOSProcessId()).toBe(await neighbour.page.getOSProcessId());
  const continueLoading = await startLoading(view.page);
  neighbour.page.executeJavaScript('for (;;);').catch(() => {});
  continueLoading();
  await view.page.loadURL(real.servePage('<title>after</title>', 'anew.localhost'));
  expect(await view.page.executeJavaScript('document.title')).toBe('after');
  for (const item of [view, neighbour]) item.destroy();
});

test('a page that loads in a hidden window does not end a busy page of the same process', async () => {
  const hiddenWindow = real.shell.windows.create({ show: false });
  await hiddenWindow.page.loadURL(real.servePage('home', 'busy.localhost'));
  const view = await addView('busy.localhost');
  const lessonResult = view.page.executeJavaScript(
    'for (const end = Date.now() + 4000; Date.now() < end;); 1',
  );
  await hiddenWindow.page.loadURL(real.servePage('home again', 'busy.localhost'));
  expect(await lessonResult).toBe(1);
  for (const item of [view, hiddenWindow]) item.destroy();
});

test.each([
  ['the shell has noticed it', (page: Page) => nextEvent(page, 'unresponsive')],
  ['markAsHanging was called for it', (page: Page) => delay(100).then(() => page.markAsHanging())],
])('a view that hangs does not block later pages of its site if %s', async (_how, waitUntilKnown) => {
  const view = await addView('stuck.localhost');
  const { windows } = real.shell;
  const originalLimit = windows.busyLimitMs;
  windows.busyLimitMs = 300;
  view.page.executeJavaScript('for (;;);').catch(() => {});
  await waitUntilKnown(view.page);
  windows.busyLimitMs = originalLimit;
  view.destroy();
  const laterView = await addView('stuck.localhost');
  expect(await laterView.page.executeJavaScript('document.title')).toBe('view');
  laterView.destroy();
});

test('a window that hangs, and is closed before this is noticed, leaves no hanging process or page', async () => {
  const { windows } = real.shell;
  const stayingView = await addView('shared.localhost');
  const closedWindow = windows.create({ width: 600, height: 400 });
  await closedWindow.page.loadURL(real.servePage('room', 'shared.localhost'));
  expect(await closedWindow.page.getOSProcessId()).toBe(await stayingView.page.getOSProcessId());
  const originalLimit = windows.busyLimitMs;
  windows.busyLimitMs = 1500;
  const continueLoading = await startLoading(stayingView.page);
  const whenCrashed = nextEvent(stayingView.page, 'process-gone');
  closedWindow.page.executeJavaScript('for (;;);').catch(() => {});
  await delay(100);
  closedWindow.destroy();
  continueLoading();
  await whenCrashed;
  const laterView = await addView('shared.localhost');
  windows.busyLimitMs = originalLimit;
  expect(await laterView.page.executeJavaScript('document.title')).toBe('view');
  for (const view of [stayingView, laterView]) view.destroy();
});

test('courseware that is closed when it begins to hang can be opened again', async () => {
  const folder = createFolder();
  writeFileSync(join(folder, 'index.html'), '<title>lesson</title>');
  real.shell.network.allowFiles(folder);
  const open = async () => {
    const view = real.shell.windows.createView();
    window.addView(view);
    await view.page.loadFile(join(folder, 'index.html'));
    return view;
  };
  const view = await open();
  view.page.executeJavaScript('for (;;);').catch(() => {});
  await delay(100);
  view.destroy();
  const laterView = await open();
  expect(await laterView.page.executeJavaScript('document.title')).toBe('lesson');
  laterView.destroy();
  rmSync(folder, { recursive: true });
});

test('a load that fails rejects with the reason, and the page can load again', async () => {
  const { page } = window;
  const whenFailed = nextEvent(page, 'did-fail-load');
  await expect(page.loadURL('http://127.0.0.1:9/')).rejects.toMatchObject({ kind: 'load-failed' });
  expect((await whenFailed)[0]).toMatchObject({ url: 'http://127.0.0.1:9/', isMainFrame: true });
  await expect(page.loadURL('nonsense:x')).rejects.toMatchObject({ kind: 'load-failed' });
  const whenFirstDone = page.loadURL(
    real.servePage('<script>location.replace("/1")</script><img src="http://127.0.0.1:9/x">'),
  );
  await whenFirstDone.catch(error => expect(error.code).toBe(-3));
  const whenOvertaken = page.loadURL(real.servePage('a')).catch(error => error.code);
  await page.loadURL(real.servePage('<title>b</title>'));
  expect(await whenOvertaken).toBe(-3);
  expect(await page.executeJavaScript('document.title')).toBe('b');
});

test('a load that has waited for a busy page to close does not replace a newer one', async () => {
  const busyView = await addView('busy.localhost');
  busyView.page.executeJavaScript('for (const end = Date.now() + 2000; Date.now() < end;);').catch(() => {});
  busyView.destroy();
  const { page } = window;
  const whenFirstFailed = page.loadURL(real.servePage('', 'busy.localhost')).catch(error => error.code);
  await page.loadURL(real.servePage('<title>last</title>', 'last.localhost'));
  expect(await whenFirstFailed).toBe(-3);
  expect(await page.executeJavaScript('document.title')).toBe('last');
});

test('a load replaces an earlier one whose start the engine has yet to report', async () => {
  const { hooks } = real.shell.network;
  hooks.onBeforeRequest(({ url }) => (url.endsWith('/silent') ? new Promise(() => {}) : {}));
  const page = window.page as ShellPage;
  const session = page.session!;
  const { send } = session;
  const whenLoaded = new Promise<void>(resolve => {
    session.send = ((...call: Parameters<typeof send>) => {
      const whenAnswered = send.apply(session, call);
      if (call[0] === 'Page.navigate') {
        session.send = send;
        resolve(page.loadURL(real.servePage('<title>newer</title>')));
      }
      return whenAnswered;
    }) as typeof send;
  });
  page.loadURL(new URL('/silent', page.url).href).catch(() => {});
  await whenLoaded;
  hooks.onBeforeRequest(null);
  expect(await page.executeJavaScript('document.title')).toBe('newer');
});

test('a page that has loaded does not count as loading again', async () => {
  await delay(3500);
  expect(window.page.isLoading).toBe(false);
});

test('a load can be stopped, and the page stays what it was', async () => {
  const { page } = window;
  await page.loadURL(real.servePage('<title>stays</title>'));
  real.shell.network.hooks.onBeforeRequest(() => new Promise(() => {}));
  const whenFailed = page.loadURL(real.servePage('never comes')).catch(error => error.code);
  await expect.poll(() => page.isLoading).toBe(true);
  await new Promise(resolve => setTimeout(resolve, 200));
  page.stop();
  expect(await whenFailed).toBe(-3);
  real.shell.network.hooks.onBeforeRequest(null);
  expect(await page.executeJavaScript('document.title')).toBe('stays');
});

test('scripts run in a page whose picture never comes, also if the page before it lacked one, and after a download', async () => {
  const download = createDeferred<ServerResponse>();
  const server = createServer(({ url }, response) => {
    if (url === '/picture') return;
    if (url === '/download') return download.resolve(response);
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${url}</title><img src="picture">`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { page } = window;
  const whenFirstThere = nextEvent(page, 'dom-ready');
  page.loadURL(`${origin}/first`).catch(() => {});
  await whenFirstThere;
  page.loadURL(`${origin}/second`).catch(() => {});
  expect(await page.executeJavaScript('document.title')).toBe('/second');
  await page.executeJavaScript(`void (location.href = '/download')`);
  const answer = await download.promise;
  const whenRun = page.executeJavaScript('document.title');
  answer.writeHead(204).end();
  expect(await whenRun).toBe('/second');
  server.close();
  server.closeAllConnections();
});

test('a nested frame that cannot be loaded is reported, and the page itself loads', async () => {
  const whenFailed = nextEvent(window.page, 'did-fail-load');
  await window.page.loadURL(real.servePage('<iframe src="http://127.0.0.1:9/"></iframe>'));
  expect((await whenFailed)[0]).toMatchObject({ url: 'http://127.0.0.1:9/', isMainFrame: false });
});

test('when the process of a window crashes, its pages report it and can load again', async () => {
  const view = await addView('guest.localhost');
  const whenCrashed = [nextEvent(window.page, 'process-gone'), nextEvent(view.page, 'process-gone')];
  const { host } = window as never as {
    host: Promise<{ session: { send(method: string): Promise<unknown> } }>;
  };
  (await host).session.send('Page.crash').catch(() => {});
  await Promise.all(whenCrashed);
  for (const page of [view.page, window.page]) {
    await page.loadURL(page.url);
    expect(await page.executeJavaScript('innerWidth')).toBe(page === view.page ? 200 : 600);
  }
  view.destroy();
});

test("after its window's process has crashed, a page loads again even from a slow server", async () => {
  let answerDelayMs = 0;
  const server = createServer((_, response) => {
    setTimeout(
      () => response.writeHead(200, { 'content-type': 'text/html' }).end('<title>slow</title>'),
      answerDelayMs,
    );
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://slow.localhost:${(server.address() as AddressInfo).port}/`;
  const { page, host } = window as Window & { host: Promise<{ session: EngineSession }> };
  await page.loadURL(url);
  const whenCrashed = nextEvent(page, 'process-gone');
  (await host).session.send('Page.crash').catch(() => {});
  await whenCrashed;
  answerDelayMs = 2000;
  await page.loadURL(url);
  expect(await page.executeJavaScript('document.title')).toBe('slow');
  server.close();
});

test("a page loads although its window's process crashes while the page is being attached", async () => {
  const { page, host } = real.shell.windows.create() as Window & {
    host: Promise<{ session: EngineSession }>;
  };
  const load = () => page.loadURL(real.servePage('<title>there</title>')).catch(() => {});
  // If the page had come to the window before, it is lost with the process, and has to be loaded again.
  page.on('process-gone', load);
  load();
  const { session } = await host;
  await new Promise(resolve => session.on('Page.frameAttached', resolve));
  session.send('Page.crash').catch(() => {});
  await expect.poll(() => page.title).toBe('there');
  page.window?.destroy();
});

test('a new window opens although the process of the window that opens it has just crashed', async () => {
  const { session } = await (window as never as { host: Promise<{ session: EngineSession }> }).host;
  session.send('Page.crash').catch(() => {});
  const newWindow = real.shell.windows.create();
  await newWindow.page.loadURL(real.servePage('<title>there</title>'));
  expect(await newWindow.page.executeJavaScript('document.title')).toBe('there');
  newWindow.destroy();
});

test('events of one load come in order', async () => {
  const { page } = window;
  const names = [
    'did-start-loading',
    'did-navigate',
    'dom-ready',
    'did-finish-load',
    'did-stop-loading',
  ] as const;
  const events: string[] = [];
  const stops = names.map(name => page.on(name, () => events.push(name)));
  await page.loadURL(real.servePage('<img src="/none">'));
  expect(events).toEqual(names);
  for (const stop of stops) stop();
});

test.skipIf(process.platform === 'win32')(
  'a browser that is busy for seconds shows the page that it was asked for last',
  async () => {
    const view = real.shell.windows.createView();
    window.addView(view);
    await (view.page as ShellPage).whenSeated();
    process.kill(real.engine.pid, 'SIGSTOP');
    const whenFirstFailed = view.page
      .loadURL(real.servePage('', 'first.localhost'))
      .catch(error => error.code);
    await delay(1000);
    const whenLastLoaded = view.page.loadURL(real.servePage('<title>last</title>', 'last.localhost'));
    // By now the first load has had no answer for three seconds.
    await delay(2500);
    process.kill(real.engine.pid, 'SIGCONT');
    await whenLastLoaded;
    expect(await whenFirstFailed).toBe(-3);
    expect(await view.page.executeJavaScript('document.title')).toBe('last');
    view.destroy();
  },
);

test('no page can load, read or replace the host page of its window', async () => {
  const view = await addView('guest.localhost');
  const { page } = view;
  // The address has a part that no page can guess.
  const { origin } = new URL(real.engine.hostAddress);
  const readScript = `fetch('${origin}/').then(response => response.text(), () => '')`;
  expect(await page.executeJavaScript(readScript)).toBe('');
  expect(await page.executeJavaScript('document.title')).toBe('view');
  // To its own scripts the view's page is the top one.
  await page.executeJavaScript(`top.location.href = '${real.servePage('<title>next</title>')}'; 1`, true);
  await expect.poll(() => page.title).toBe('next');
  expect(await window.page.executeJavaScript('2')).toBe(2);
  view.destroy();
  // The frame of an empty view still belongs to the window's page, so a script in an address must not run there.
  const emptyView = real.shell.windows.createView();
  window.addView(emptyView);
  await expect(emptyView.page.loadURL(' java\nscript:void(0)')).rejects.toMatchObject({
    kind: 'load-failed',
  });
  emptyView.destroy();
});

test('no page opens a new window, but a file that one would lead to is saved', async () => {
  const requestedPaths: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    requestedPaths.push(url);
    if (url.endsWith('.docx')) response.setHeader('content-disposition', 'attachment');
    response.end(
      url === '/frame'
        ? `<a target="_blank" href="notes.docx" style="position: fixed; inset: 0">notes</a>
           <script>onpointermove = () => parent.postMessage('reached', '*')</script>`
        : '<script>fetch("ran")</script>',
    );
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const { page } = real.shell.windows.create({ width: 600, height: 400 });
  await page.loadURL(
    real.servePage(`<base href="http://localhost:${port}"><style>iframe { display: block; }</style>
      <iframe src="http://localhost:${port}/frame"></iframe><a target="_blank" href="marks.docx">marks</a>
      <script>onmessage = ({ data }) => (document.title = data)</script>`),
  );
  const countWindows = async () => {
    const { targetInfos } = await real.engine.browser.send('Target.getTargets');
    return targetInfos.filter(({ type }: { type: string }) => type === 'page').length;
  };
  const windowCount = await countWindows();
  const downloadPath = createFolder();
  await real.engine.browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath });
  await page.executeJavaScript(`open('page'); open('paper.docx'); document.querySelector('a').click()`, true);
  // On a busy computer, the page gets the clicks until the frame is drawn.
  for (let step = 0; page.title !== 'reached'; step++) await hover(page, { x: 100 + (step % 2), y: 100 });
  await click(page, { x: 100, y: 100 });
  const fileNames = ['marks.docx', 'notes.docx', 'paper.docx'];
  await expect.poll(() => readdirSync(downloadPath).toSorted()).toEqual(fileNames);
  expect(requestedPaths.toSorted()).toEqual(['/frame', '/marks.docx', '/notes.docx', '/page', '/paper.docx']);
  const countFramesScript = `[...document.querySelectorAll('iframe')].filter(frame => frame.checkVisibility()).length`;
  expect(await page.executeJavaScript(countFramesScript)).toBe(1);
  expect(await countWindows()).toBe(windowCount);
  page.window?.destroy();
  server.close();
});

test.runIf(process.platform === 'linux')(
  "pages can load again after the browser's network process was killed",
  async () => {
    const server = createServer((_, response) =>
      response.writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'a=1; SameSite=Lax' }).end('x'),
    );
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const url = `http://localhost:${(server.address() as AddressInfo).port}/`;
    const { page } = window;
    await page.loadURL(url);
    page.executeJavaScript("for (let n = 0; n < 40; n++) fetch('/' + n).catch(() => {}); 1").catch(() => {});
    await new Promise(resolve => setTimeout(resolve, 25));
    const { profileFolder: profile } = real.shell.application;
    for (const pid of listBrowserPids(profile, 'network.mojom')) process.kill(Number(pid), 'SIGKILL');
    // The load that was under way may fail.
    await page.loadURL(url).catch(() => {});
    await page.loadURL(`${url}next`);
    server.closeAllConnections();
    server.close();
  },
);

test.runIf(process.platform === 'linux')(
  "a page's sounds go on after the browser's audio process was killed, and several others after it",
  async () => {
    const { page } = window;
    const startToneScript = `globalThis.context = new AudioContext(); const tone = new OscillatorNode(context);
      tone.connect(context.destination); tone.start(); context.resume()`;
    await page.executeJavaScript(startToneScript, true);
    const readTime = () => page.executeJavaScript<number>('context.currentTime');
    await expect.poll(readTime).toBeGreaterThan(0);
    const { profileFolder: profile } = real.shell.application;
    for (const end = Date.now() + 2500; Date.now() < end; await delay(20))
      for (const pid of listBrowserPids(profile, 'audio.mojom')) process.kill(Number(pid), 'SIGKILL');
    expect(await page.executeJavaScript('context.state')).toBe('suspended');
    const timeBefore = await readTime();
    await expect.poll(readTime, { timeout: 5000 }).toBeGreaterThan(timeBefore);
  },
);

test('a killed browser is reported, and running calls fail', async () => {
  const killedShell = await startRealShell();
  const { page } = killedShell.shell.windows.create();
  await page.loadURL(killedShell.servePage('x'));
  const whenFailed = page.executeJavaScript('new Promise(() => {})').catch(error => error.kind);
  const whenGone = new Promise(resolve => killedShell.engine.onGone(resolve));
  process.kill(killedShell.engine.pid, 'SIGKILL');
  expect(await whenGone).toMatchObject({ reason: 'killed', type: 'Browser' });
  expect(await whenFailed).toBe('closed');
  await killedShell[Symbol.asyncDispose]();
});

test.runIf(process.platform === 'linux')('no browser outlives a killed client', async () => {
  const scriptPath = fileURLToPath(new URL('../support/start-and-wait.ts', import.meta.url));
  const client = spawn(process.execPath, ['--import', 'tsx', scriptPath], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const profileFolder = String((await once(client.stdout, 'data'))[0]).trim();
  expect(listBrowserPids(profileFolder).length).toBeGreaterThan(1);
  client.kill('SIGKILL');
  await expect.poll(() => listBrowserPids(profileFolder), { timeout: 5000 }).toEqual([]);
  rmSync(dirname(profileFolder), { recursive: true });
});
