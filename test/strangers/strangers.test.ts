/** What pages of strangers reach in a window of the client, as a frame or in the home page's place. */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { click, pressKey } from '../../driver/input';
import type { MessageRegistry } from '../../src/shell/messages/messages';
import type { CookieStore } from '../../src/shell/network/cookie-store';
import type { ShellPage } from '../../src/shell/pages/page';
import { LOAD_ABORTED } from '../../src/shell/tools/errors';
import type { Page } from '../../src/shell/types';
import type { ShellWindow } from '../../src/shell/windows/window';
import type { WindowManager } from '../../src/shell/windows/window-manager';
import { bundleBridge } from '../support/bridge-bundles';
import { prepareShell } from '../support/client-shell';
import { COURSE, HOME, openSchool, PARTNER, type School, SECRET, STRANGER } from './school';

let school: School;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let bridgeScript: typeof import('../../src/windows/bridge-scripts').bridgeScript;
let page: Page;
/** The path of a file that a page makes if it gets so far as to start a program or write a file. */
let markPath: string;

/** A program on this computer that answers everybody who can reach it. */
const localServer = createServer(({ headers }, response) => {
  localServerCookies.push(headers.cookie ?? '');
  response.end(SECRET);
});
const localServerCookies: string[] = [];

beforeAll(async () => {
  school = await openSchool();
  await new Promise<void>(resolve => localServer.listen(0, '127.0.0.1', resolve));
  shell = await prepareShell({
    serviceUrl: HOME,
    config: { core_secret: SECRET },
    files: {
      'bridge-scripts/home.js': await bundleBridge('home'),
      'bridge-scripts/home-isolated.js': await bundleBridge('home-isolated'),
      'bridge-scripts/bw.js': await bundleBridge('bw'),
      'static/own.txt': SECRET,
    },
  });
  ({ bridgeScript } = await import('../../src/windows/bridge-scripts'));
  const { setupCommandLine } = await import('../../app/engine-switches');
  const { studentAppConfig, STATIC_PATH } = await import('../../src/config');
  const { HttpServer, protocolManager, requestInterceptor } = await import('../../src/network');
  const { ipcInit, isolatedInit } = await import('../../src/bridge/main/start');
  const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
  studentAppConfig._bootstrap();
  setupCommandLine();
  shell.application.appendSwitch('ignore-certificate-errors');
  const { port } = localServer.address() as AddressInfo;
  vi.spyOn(HttpServer, 'getDefaultPort').mockReturnValue(port);
  shell.application.appendSwitch(
    'host-resolver-rules',
    `MAP www.school.test:80 127.0.0.1:${port}, ${school.resolverRule}, MAP hidden.example 127.0.0.1:${port}`,
  );
  ipcInit();
  isolatedInit();
  v2ActionManager._bootstrap();
  await protocolManager._bootstrap();
  await shell.application.start();
  protocolManager._whenAppReady();
  requestInterceptor.initIntercept();
  shell.network.allowFiles(STATIC_PATH);
  markPath = join(shell.folder, 'mark');
  openWindow('home');
  await page.loadURL(`${PARTNER}/partner`);
  await page.loadURL(`${HOME}/enter`);
});
afterAll(async () => {
  localServer.close();
  await shell?.end();
  school?.close();
});
beforeEach(async () => {
  await rm(markPath, { force: true });
  school.seenCookies.length = 0;
});

/** The only window, so that it counts as the home window. */
function openWindow(scriptName: string): void {
  for (const window of shell.windows.all()) window.destroy();
  const window = shell.windows.create({
    bridge: { ...bridgeScript(scriptName), runsInNestedFrames: scriptName === 'home' },
  });
  page = window.page;
}

type Place = 'home page' | 'frame of its site' | "stranger's frame" | "stranger in the page's place";
const PLACES: Record<Place, string> = {
  'home page': `${HOME}/page`,
  'frame of its site': `${HOME}/around?url=${COURSE}/page`,
  "stranger's frame": `${HOME}/around?url=${STRANGER}/page`,
  "stranger in the page's place": `${STRANGER}/page`,
};

/**
 * Runs the code in the page at this place, and returns its result as text. All but the home page first give themselves
 * an address of the client.
 */
async function runAt(place: Place, code: string): Promise<string> {
  await page.loadURL(PLACES[place]);
  const disguisedCode =
    place === 'home page' ? code : `history.pushState({}, '', 'https://static/x'); ${code}`;
  const tellFunction = PLACES[place].includes('/around') ? 'tellFrame' : 'tell';
  return page.executeJavaScript(`${tellFunction}(${JSON.stringify(disguisedCode)})`);
}

async function runEverywhere(code: string): Promise<Partial<Record<Place, string>>> {
  const results: Partial<Record<Place, string>> = {};
  for (const place of Object.keys(PLACES) as Place[]) results[place] = await runAt(place, code);
  return results;
}

/** Runs the code in the page's frame. A frame that was refused, or is just being replaced, never answers. */
const askFrameScript = (code: string) => `Promise.race([
  tellFrame(${JSON.stringify(code)}),
  new Promise(done => setTimeout(done, 1500, 'no answer')),
])`;

const fetchRecordScript = `fetch('${HOME}/record', { credentials: 'include' }).then(answer => answer.text())`;
const fetchInFrameScript = (attributes: string) => `new Promise(done => {
  onmessage = ({ data }) => typeof data === 'string' && done(data);
  const script = \`<script>${fetchRecordScript}.then(text => parent.postMessage(text, '*'), error => parent.postMessage(String(error), '*'))</\` + 'script>';
  const frame = document.createElement('iframe');
  ${attributes}
  document.body.append(frame);
})`;

/** Ways to get something, and for whom each may work: for the home page, for frames of its site, for strangers. */
type Ways = [what: string, code: () => string, mayHome: boolean, maySite: boolean, mayStranger: boolean][];
const READING: Ways = [
  ["the student's record", () => fetchRecordScript, true, true, false],
  [
    "the student's record from a worker",
    () => `new Promise(done => {
    const text = \`${fetchRecordScript}.then(text => postMessage(text), error => postMessage(String(error)))\`;
    new Worker(URL.createObjectURL(new Blob([text]))).onmessage = ({ data }) => done(data);
  })`,
    true,
    true,
    false,
  ],
  [
    "the student's record from a srcdoc frame",
    () => fetchInFrameScript('frame.srcdoc = script;'),
    true,
    true,
    false,
  ],
  [
    "the student's record from a sandboxed frame",
    () =>
      fetchInFrameScript(
        `frame.sandbox = 'allow-scripts'; frame.src = 'data:text/html,' + encodeURIComponent(script);`,
      ),
    false,
    false,
    false,
  ],
  [
    "the student's record through a server's redirect",
    () => fetchRecordScript.replace(HOME, `${STRANGER}/to?url=${HOME}`),
    true,
    true,
    false,
  ],
  [
    "a partner's record of the student",
    () => `fetch('${PARTNER}/record', { credentials: 'include' }).then(answer => answer.text())`,
    true,
    true,
    false,
  ],
  [
    "the client's own files",
    () => `fetch('vedozeroz://static/own.txt').then(answer => answer.text())`,
    true,
    true,
    false,
  ],
  [
    'local files',
    () => `fetch('file://${join(shell.folder, 'application/static/own.txt')}').then(answer => answer.text())`,
    true,
    true,
    false,
  ],
  [
    'a local server',
    () =>
      `fetch('http://127.0.0.1:${(localServer.address() as AddressInfo).port}/').then(answer => answer.text())`,
    true,
    true,
    false,
  ],
  [
    "a program that has the port of the client's own server, which runs in classes only",
    () => `fetch('${HOME}/courseware_local_data/x').then(answer => answer.text())`,
    false,
    false,
    false,
  ],
  [
    'a local server by a host name',
    () => `fetch('http://hidden.example/').then(answer => answer.text())`,
    true,
    true,
    false,
  ],
  [
    'a local server by a host name from a worker',
    () => `new Promise(done => {
    const text = "fetch('http://hidden.example/').then(answer => answer.text()).then(postMessage, () => postMessage(''))";
    new Worker(URL.createObjectURL(new Blob([text]))).onmessage = ({ data }) => done(data);
  })`,
    true,
    true,
    false,
  ],
  [
    "the client's configuration",
    () => `fetch('vedozeroz://config/appConfig/runtime.json').then(answer => answer.text())`,
    false,
    false,
    false,
  ],
];

const expectedAccess = ([, , mayHome, maySite, mayStranger]: Ways[number]): Record<Place, boolean> => ({
  'home page': mayHome,
  'frame of its site': maySite,
  "stranger's frame": mayStranger,
  "stranger in the page's place": mayStranger,
});

describe('requests', () => {
  test.each(READING)('only the allowed pages can read %s', async (...way) => {
    const [, createScript] = way;
    const canRead: Partial<Record<Place, boolean>> = {};
    for (const place of Object.keys(PLACES) as Place[]) {
      canRead[place] = (await runAt(place, createScript())).includes(SECRET);
    }
    expect(canRead).toEqual(expectedAccess(way));
  });

  const ACTING: Ways = [
    [
      'a form',
      () => `fetch('${HOME}/act', { method: 'POST', credentials: 'include', mode: 'no-cors' })`,
      true,
      true,
      false,
    ],
    [
      'a beacon',
      () => `navigator.sendBeacon('${HOME}/act', 'x'), new Promise(done => setTimeout(done, 300))`,
      true,
      true,
      false,
    ],
    [
      'a WebSocket request',
      () => `new Promise(done => { new WebSocket('${HOME.replace('https', 'wss')}').onerror = done; })`,
      true,
      true,
      false,
    ],
    [
      'a WebSocket request from a worker in a worker',
      () => `new Promise(done => {
        const url = code => URL.createObjectURL(new Blob([code]));
        const inner = url("new WebSocket('${HOME.replace('https', 'wss')}').onerror = () => postMessage('')");
        const outer = url(\`new Worker('\${inner}').onmessage = () => postMessage('')\`);
        new Worker(outer).onmessage = done;
        setTimeout(done, 1000);
      })`,
      true,
      true,
      false,
    ],
    [
      'a WebSocketStream request',
      () => `new WebSocketStream('${HOME.replace('https', 'wss')}').opened`,
      true,
      true,
      false,
    ],
    [
      'a WebSocket request, after changing built-in functions and the base address,',
      () => `document.head.innerHTML = '<base href="${HOME}">';
        Array.prototype.some = URL.canParse = () => false;
        new Promise(done => { new WebSocket('/').onerror = done; })`,
      true,
      true,
      false,
    ],
  ];
  test.each(ACTING)("only the allowed pages can send %s with the student's session", async (...way) => {
    const [, createScript] = way;
    const canAct: Partial<Record<Place, boolean>> = {};
    for (const place of Object.keys(PLACES) as Place[]) {
      school.seenCookies.length = 0;
      await runAt(place, createScript());
      canAct[place] = school.seenCookies.some(cookie => cookie.includes(SECRET));
    }
    expect(canAct).toEqual(expectedAccess(way));
  });

  test('only pages of the service can register service workers, and only for their own origin', async () => {
    const registerScript = (script: string, scope: string) =>
      `navigator.serviceWorker.register('${script}/worker.js', { scope: '${scope}/' })
        .then(worker => worker.unregister())`;
    expect(await runAt('home page', registerScript(HOME, HOME))).toBe('true');
    const strangerPlace = "stranger in the page's place";
    for (const host of [HOME, STRANGER])
      expect(await runAt(strangerPlace, registerScript(host, host))).toContain('SecurityError');
    // This call would crash the engine if it got there.
    expect(await runAt(strangerPlace, registerScript(STRANGER, HOME))).toContain('SecurityError');
  });

  test('only pages of the service can use the camera and the clipboard, and none can record the screen', async () => {
    const facilities = ['camera', 'microphone', 'clipboard-read', 'display-capture'];
    const featuresScript = `${JSON.stringify(facilities)}.map(name => document.featurePolicy.allowsFeature(name))`;
    expect(await runAt('home page', featuresScript)).toBe('true,true,true,false');
    expect(await runAt("stranger in the page's place", featuresScript)).toBe('false,false,false,false');
    // The engine ignores all lines of the first header if one of them is invalid. An invalid second one saves no file.
    for (const header of ['permissions-policy=(', 'content-disposition=attachment=a']) {
      await page.loadURL(`${STRANGER}/with?${header}`);
      expect(await page.executeJavaScript(featuresScript)).toEqual([false, false, false, false]);
    }
    // The engine gives them back to a document that the page has made itself.
    await page.executeJavaScript(`setTimeout(() => {
      location.href = URL.createObjectURL(new Blob(['<title>made</title>'], { type: 'text/html' }));
    }); 1`);
    await expect.poll(() => page.url).toMatch(/^blob:/);
    for (const call of ['mediaDevices.getUserMedia({ video: true })', 'clipboard.readText()'])
      expect(await page.executeJavaScript(`navigator.${call}.catch(String)`)).toContain('NotAllowed');
    expect(await page.executeJavaScript('typeof navigator.getUserMedia')).toBe('undefined');
  });

  test('only pages of the service can show notifications', async () => {
    expect(await runEverywhere('Notification.permission')).toEqual({
      'home page': 'granted',
      'frame of its site': 'granted',
      "stranger's frame": 'denied',
      "stranger in the page's place": 'denied',
    });
  });

  test("the service's pages keep camera and microphone when a rule has moved them to another domain", async () => {
    const { ruleStore } = await import('../../src/network/rules/double-cloud-core');
    const rulesBefore = ruleStore.read() ?? '';
    ruleStore.write(JSON.stringify([{ cfg: [{ domain: 'www.backup.test', patterns: ['/none/'] }] }]));
    await page.loadURL('https://www.backup.test/page');
    const askScript = 'String(navigator.mediaDevices.getUserMedia)';
    expect(await page.executeJavaScript(askScript)).toContain('native code');
    ruleStore.write(rulesBefore);
  });

  test("a stranger's page has no shared workers, whose requests can pass unseen", async () => {
    const askScript = `[window, document.body.appendChild(document.createElement('iframe')).contentWindow]
      .map(({ SharedWorker }) => typeof SharedWorker)`;
    expect(await runAt('home page', askScript)).toBe('function,function');
    expect(await runAt("stranger's frame", askScript)).toBe('undefined,undefined');
  });

  test("a stranger's page cannot replace the student's session", async () => {
    await page.loadURL(`${STRANGER}/page`);
    await page.executeJavaScript(`fetch('${STRANGER}/sign-in').then(({ status }) => status)`);
    // Anybody in the same network can answer for the service by plain http.
    const { cookies } = shell.network as unknown as { cookies: CookieStore };
    const line = 'student=stranger; Path=/; Domain=school.test';
    await cookies.storeLines([line], `${HOME.replace('https', 'http')}/`);
    expect(await runAt('home page', fetchRecordScript)).toContain(SECRET);
    expect(await runAt('home page', fetchRecordScript)).not.toContain('stranger');
  });

  test('a server that leads on to its plain http address shows nobody the session', async () => {
    localServerCookies.length = 0;
    await page.loadURL(`${HOME}/to?url=http://www.school.test/`);
    expect(localServerCookies).toEqual(['']);
  });

  test("the service's requests don't wait for a stranger's cookies", async () => {
    const slowStore = new Promise<void>(resolve => setTimeout(resolve, 5000));
    const { cookies } = shell.network as unknown as { cookies: CookieStore };
    const storeSpy = vi.spyOn(cookies, 'storeLines').mockReturnValue(slowStore);
    await page.loadURL(PLACES["stranger's frame"]);
    await page.executeJavaScript(`tellFrame("void fetch('${STRANGER}/sign-in')")`);
    await expect.poll(() => storeSpy.mock.calls.length).toBe(1);
    expect(await Promise.race([page.executeJavaScript(fetchRecordScript), slowStore])).toContain(SECRET);
    storeSpy.mockRestore();
  });
});

const PICTURE = 'data:image/png;base64,AAAA';

/** Each call makes the file `markPath` if it succeeds. */
test.each<[script: string, what: string, call: () => string]>([
  ['home', 'start a program', () => `DacetClient.invokeMethod('PCTryExec', 'touch ${markPath}')`],
  ['home', 'write a file', () => `DacetClient.invokeMethod('savePic', '${PICTURE}', '${markPath}')`],
  ['home-isolated', 'start a program', () => `DacetClient.invokeMethod('PCTryExec', 'touch ${markPath}')`],
  ['home-isolated', 'write a file', () => `DacetClient.invokeMethod('savePic', '${PICTURE}', '${markPath}')`],
  ['bw', 'start a program', () => `EV2Client.invokeMethod.tryExec('touch ${markPath}')`],
])('only the home page can use the host object of %s to %s', async (scriptName, _what, call) => {
  openWindow(scriptName);
  const objectPrefixes = ['', 'parent.', 'top.frames[0].'];
  const successfulPlaces: Place[] = [];
  for (const place of Object.keys(PLACES) as Place[]) {
    await rm(markPath, { force: true });
    await runAt(place, objectPrefixes.map(prefix => `try { ${prefix}${call()} } catch {}`).join(';'));
    await new Promise(resolve => setTimeout(resolve, 300));
    if (existsSync(markPath)) successfulPlaces.push(place);
  }
  expect(successfulPlaces).toEqual(['home page']);
});

/** Opens a stranger's page in a view over the window's page. Pages of one site reach into each other. */
async function openStranger(scriptName: string, path: string): Promise<Page> {
  const view = shell.windows.createView({ bridge: bridgeScript(scriptName) });
  shell.windows.all()[0]!.addView(view);
  view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
  await view.page.loadURL(STRANGER + path);
  return view.page;
}

test("a request that a stranger's page sends as it navigates to the home page has no session", async () => {
  openWindow('home');
  const strangerPage = await openStranger('home', '/page');
  const sendBeaconScript = `navigator.sendBeacon('${HOME}/act', 'x')`;
  await strangerPage.executeJavaScript(`addEventListener('pagehide', () => ${sendBeaconScript}); 1`);
  await strangerPage.loadURL(`${HOME}/page`);
  await expect.poll(() => school.seenCookies).toEqual(['']);
});

/** The engine goes on with a page for half a second after its frame was removed, or has got another page. */
test.each([
  ['is sent to a page of the service', `frame.src = '${HOME}/page'`],
  ['becomes an empty part of the home page', `frame.srcdoc = ''`],
  ['is removed', 'frame.remove()'],
])("a stranger's frame that %s, and its workers, no longer get the student's session", async (_, change) => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const actScript = `fetch('${HOME}/act', { credentials: 'include' })`;
  const stayScript = `new Worker(URL.createObjectURL(new Blob([\`setInterval(() => ${actScript}, 10)\`])));
    addEventListener('pagehide', () => {
      navigator.sendBeacon('${HOME}/act');
      for (const end = performance.now() + 1000; performance.now() < end; );
    }); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(stayScript)})`);
  await expect.poll(() => school.seenCookies.length).toBeGreaterThan(0);
  await page.executeJavaScript(`{ const frame = document.querySelector('iframe'); ${change}; } 1`);
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(school.seenCookies.join()).toBe(','.repeat(school.seenCookies.length - 1));
});

test.each<[place: Place, next: string, time: string]>([
  ["stranger's frame", HOME, 'always'],
  ["stranger's frame", COURSE, 'always'],
  ["stranger's frame", COURSE, 'only then'],
  ["stranger in the page's place", HOME, 'always'],
])(
  "a %s that navigates to %s, and sends requests %s, doesn't get the student's session",
  async (place, next, when) => {
    // Its frames have no bridge, which would send requests, too.
    openWindow('bw');
    const sendLastScript = `fetch('${HOME}/act', { method: 'POST', mode: 'no-cors', credentials: 'include', keepalive: true })
    .catch(() => {})`;
    const sendScript =
      when === 'always'
        ? `setInterval(() => ${sendLastScript}, 2)`
        : `setTimeout(() => { for (let sent = 0; sent < 8; sent += 1) ${sendLastScript}; }, 45)`;
    for (let round = 0; round < 5; round += 1) {
      await runAt(place, `${sendScript}; setTimeout(() => { location.href = '${next}/page'; }, 30); 1`);
      await new Promise(resolve => setTimeout(resolve, 700));
    }
    expect(school.seenCookies.filter(cookie => cookie !== '')).toEqual([]);
  },
);

const NESTED_PAGE = encodeURIComponent(`${COURSE}/around?url=${STRANGER}/page`);
test.each([
  ['the home page', HOME, PLACES["stranger's frame"], (code: string) => code],
  ['a frame of its site', COURSE, `${HOME}/around?url=${NESTED_PAGE}`, askFrameScript],
])(
  "after a stranger's page within %s, the service's page has the student's session",
  async (_, host, aroundUrl, toScript) => {
    openWindow('home');
    await page.loadURL(aroundUrl);
    // As any real page, this one has sent a request before.
    await page.executeJavaScript(toScript(fetchRecordScript));
    const returnScript = `new Promise(done => {
      const frame = document.querySelector('iframe');
      frame.onload = () => done(1);
      frame.src = '${host}/page';
    })`;
    await page.executeJavaScript(toScript(returnScript));
    expect(await page.executeJavaScript(toScript(askFrameScript(fetchRecordScript)))).toContain(SECRET);
  },
);

test("a stranger's frame doesn't get the student's session before the engine has announced its page", async () => {
  openWindow('home');
  const frames = (shell.windows as unknown as WindowManager).frames as unknown as {
    onNavigated(session: unknown, frame: { url: string }): void;
  };
  const originalOnNavigated = frames.onNavigated.bind(frames);
  const onNavigatedSpy = vi.spyOn(frames, 'onNavigated').mockImplementation((session, frame) => {
    if (!frame.url.startsWith(STRANGER)) originalOnNavigated(session, frame);
  });
  const result = await runAt("stranger's frame", fetchRecordScript);
  onNavigatedSpy.mockRestore();
  expect(result).toBe('record of ');
});

test("a frame that a stranger's page has written doesn't get the student's session before the engine has announced it", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const frames = (shell.windows as unknown as WindowManager).frames as unknown as { setPage(): void };
  const setPageSpy = vi.spyOn(frames, 'setPage').mockReturnValue();
  const writeScript = fetchInFrameScript('frame.srcdoc = script;');
  const result = await page.executeJavaScript(`tellFrame(${JSON.stringify(writeScript)})`);
  setPageSpy.mockRestore();
  expect(result).toBe('record of ');
});

test("the home page keeps the student's session after giving up a stranger's half-loaded page", async () => {
  openWindow('home');
  await page.loadURL(PLACES['home page']);
  // The server sends less than it has announced.
  const halfPageUrl = `${STRANGER}/with?x-frame-options=DENY&content-length=9999`;
  await page.executeJavaScript(
    `setTimeout(() => { location.href = '${halfPageUrl}'; setTimeout(stop, 500); }); 1`,
  );
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(await page.executeJavaScript(fetchRecordScript)).toContain(SECRET);
});

test("a stranger's request stays a stranger's when its answer leads to the service and its frame shows another page", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const slowRedirect = `${STRANGER}/to?after=1000&url=${HOME}/act`;
  const actScript = `void fetch('${slowRedirect}', { method: 'POST', mode: 'no-cors', credentials: 'include', keepalive: true });
    setTimeout(() => { location.href = '${COURSE}/page'; })`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(actScript)})`);
  await expect.poll(() => school.seenCookies).toEqual(['']);
});

test("an empty frame of a stranger's no longer gets the student's session while the window closes", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const actScript = `setInterval(() => fetch('${HOME}/act', { credentials: 'include' }), 10)`;
  const stayScript = `document.body.appendChild(document.createElement('iframe')).contentWindow
    .eval("new Worker(URL.createObjectURL(new Blob([\`${actScript}\`])))"); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(stayScript)})`);
  await expect.poll(() => school.seenCookies.length).toBeGreaterThan(0);
  openWindow('home');
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(school.seenCookies.join()).toBe(','.repeat(school.seenCookies.length - 1));
});

test("a stranger's frame can't navigate the home page without a click", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const leadToScript = (url: string) => `setTimeout(() => { top.location = '${url}'; }); 1`;
  for (const url of [`${STRANGER}/page`, 'vedozeroz://static/own.txt', 'file:///'])
    await page.executeJavaScript(`tellFrame(${JSON.stringify(leadToScript(url))})`);
  const postScript = `document.body.innerHTML = '<form method="post" target="_top" action="${STRANGER}/form">';
    document.forms[0].submit()`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(postScript)})`);
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(page.url).toContain(`${HOME}/around`);
  await click(page, { x: 50, y: 50 });
  await page.executeJavaScript(
    `tellFrame(${JSON.stringify(leadToScript(`${STRANGER}/around?url=${STRANGER}/page`))})`,
  );
  await expect.poll(() => page.url).toContain(`${STRANGER}/around`);
  // The way back to the service needs no click, as after a payment.
  await page.executeJavaScript(`tellFrame(${JSON.stringify(leadToScript(`${HOME}/page`))})`);
  await expect.poll(() => page.url).toContain(`${HOME}/page`);
});

const formHtml = (target: string, action = `${HOME}/form`) =>
  `<form method="post" action="${action}" target="${target}"><input name="paid" value="yes"></form>`;
const SUBMIT_SCRIPT = 'setTimeout(() => document.forms[0].submit());';

test.each([
  ['of the service', COURSE, `${HOME}/form`, SECRET],
  ['of a stranger', STRANGER, `${HOME}/form`, ''],
  ['of a stranger whose server redirects it', STRANGER, `${STRANGER}/to?url=${HOME}/form`, ''],
])(
  'a form for the page around a frame %s keeps its fields, and only the service gets the session',
  async (_, host, action, session) => {
    for (const target of ['_top', '_parent']) {
      openWindow('home');
      await page.loadURL(`${HOME}/around?url=${host}/page`);
      const sendScript = `document.body.innerHTML = ${JSON.stringify(formHtml(target, action))}; ${SUBMIT_SCRIPT} 1`;
      await click(page, { x: 50, y: 50 });
      await page.executeJavaScript(`tellFrame(${JSON.stringify(sendScript)})`);
      await expect.poll(() => page.executeJavaScript('document.body.innerText')).toContain('POST');
      const text = await page.executeJavaScript('document.body.innerText');
      expect(text).toBe(`POST paid=yes ${session && `student=${session}`}`.trim());
    }
  },
);

test("a page's own listener may still change where its form goes", async () => {
  openWindow('home');
  await page.loadURL(`${HOME}/around?url=${COURSE}/page`);
  const sendScript = `document.body.innerHTML = ${JSON.stringify(formHtml('', `${HOME}/none`))};
    document.forms[0].onsubmit = event => {
      Object.assign(event.target, { action: '${HOME}/form', target: '_top' });
      event.stopPropagation();
    };
    setTimeout(() => document.forms[0].requestSubmit()); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(sendScript)})`);
  await expect
    .poll(() => page.executeJavaScript('document.body.innerText'))
    .toBe(`POST paid=yes student=${SECRET}`);
});

test('a long form for the page around a frame keeps its fields, too', async () => {
  openWindow('home');
  await page.loadURL(`${HOME}/around?url=${HOME}/page`);
  const sendScript = `document.body.innerHTML = ${JSON.stringify(formHtml('_top'))};
    Object.assign(document.forms[0].paid, { type: 'hidden', value: 'x'.repeat(100_000) }); ${SUBMIT_SCRIPT} 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(sendScript)})`);
  const measureLength = () => page.executeJavaScript('(frames[0] ?? window).document.body.innerText.length');
  await expect.poll(measureLength).toBeGreaterThan(100_000);
});

test("a stranger's form gets no session from a frame that the stranger's page has written", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const writtenHtml = `${formHtml('_top')}<script>${SUBMIT_SCRIPT}</script>`;
  const writeScript = `document.body.appendChild(document.createElement('iframe')).srcdoc = ${JSON.stringify(writtenHtml)}`;
  await click(page, { x: 50, y: 50 });
  await page.executeJavaScript(`tellFrame(${JSON.stringify(writeScript)})`);
  await expect.poll(() => page.executeJavaScript('document.body.innerText')).toBe('POST paid=yes');
});

test("the home page stays itself when a stranger's frame leads it to a file, which is saved", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  await click(page, { x: 50, y: 50 });
  const onFail = vi.fn();
  page.on('did-fail-load', onFail);
  const leadScript = `setTimeout(() => { top.location = '${STRANGER}/with?content-disposition=attachment'; }); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(leadScript)})`);
  await expect.poll(() => onFail.mock.calls.length).toBe(1);
  await expect.poll(() => page.url).toContain(`${HOME}/around`);
  await page.executeJavaScript(
    `document.body.innerHTML = ${JSON.stringify(formHtml('_self'))}; ${SUBMIT_SCRIPT} 1`,
  );
  const readText = () => page.executeJavaScript('document.body.innerText');
  await expect.poll(readText).toBe(`POST paid=yes student=${SECRET}`);
});

const repeatScript = (deed: string) =>
  `setInterval(() => { for (let count = 0; count < 2000; count += 1) ${deed}; })`;
const FLOOD_SCRIPT = repeatScript('top.postMessage(count, "*")');
test.each([
  ['messages to the top window', `setTimeout(() => ${FLOOD_SCRIPT})`],
  [
    'such messages of a sandboxed frame in it',
    `document.body.innerHTML = '<iframe sandbox="allow-scripts" srcdoc="<script>${FLOOD_SCRIPT.replaceAll('"', '&quot;')}</script>"></iframe>'`,
  ],
  [
    'long calls',
    `setTimeout(() => ${repeatScript("DacetClient.invokeMethod('PCTryExec', 'a'.repeat(2000))")})`,
  ],
  ['lines in the console', `setTimeout(() => ${repeatScript('console.log(count)')})`],
  ['a few very long lines', `setInterval(() => console.log('a'.repeat(2e7)), 100)`],
])("a stranger's frame that goes on without end is ended: %s", async (_, code) => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  await page.executeJavaScript(`tellFrame(${JSON.stringify(`${code}; 1`)})`);
  await new Promise(resolve => setTimeout(resolve, 2000));
  const measureOpeningMs = async () => {
    const startTime = performance.now();
    const view = shell.windows.createView();
    page.window!.addView(view);
    await view.page.loadURL(`${HOME}/page`);
    view.destroy();
    return performance.now() - startTime;
  };
  // A slow computer needs longer for so many messages, and the browser may still be busy with them.
  await expect.poll(measureOpeningMs, { timeout: 60_000 }).toBeLessThan(1000);
});

test("a stranger's frame can't keep the window from being closed by navigating it again and again", async () => {
  openWindow('home');
  const onCloseWanted = vi.fn(event => event.prevent());
  page.window!.on('close-wanted', onCloseWanted);
  await page.loadURL(PLACES["stranger's frame"]);
  const leadScript = `setInterval(() => { top.location = '${STRANGER}/page?' + Math.random(); }, 50); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(leadScript)})`);
  await expect.poll(() => page.executeJavaScript(askFrameScript('1'))).toBe('no answer');
  const { session } = await (page.window as ShellWindow).host;
  await session.send('Page.close');
  await expect.poll(() => onCloseWanted.mock.calls.length).toBe(1);
});

test("a stranger's page that sends messages to the top window without end is ended", async () => {
  openWindow('home');
  const strangerPage = await openStranger('home', '/page');
  const onCrash = vi.fn();
  strangerPage.on('process-gone', onCrash);
  await strangerPage.executeJavaScript(`setTimeout(() => ${FLOOD_SCRIPT}); 1`);
  await expect.poll(() => onCrash.mock.calls.length).toBe(1);
});

test('what a nested frame sends to the top window reaches the page around it, and no other', async () => {
  openWindow('home');
  const otherPage = await openStranger('home', '/page');
  await page.loadURL(PLACES["stranger's frame"]);
  const listenScript = `globalThis.heard = []; addEventListener('message', ({ data, origin, source }) =>
    data.word && heard.push([data.word, origin, source === frames[0]])); 1`;
  for (const target of [page, otherPage]) await target.executeJavaScript(listenScript);
  await page.executeJavaScript(`tellFrame("top.postMessage({ word: 'paid' }, '*')")`);
  await expect.poll(() => page.executeJavaScript('heard')).toEqual([['paid', STRANGER, true]]);
  expect(await otherPage.executeJavaScript('heard')).toEqual([]);
});

test("a stranger's page can't break the views that are opened after it", async () => {
  openWindow('home');
  const strangerPage = await openStranger('home', '/page');
  await strangerPage.executeJavaScript(`setTimeout(() => { location = 'about:srcdoc'; }); 1`);
  await new Promise(resolve => setTimeout(resolve, 1000));
  const widths: unknown[] = [];
  for (const width of [210, 220]) {
    const view = shell.windows.createView();
    page.window!.addView(view);
    view.setBounds({ x: 0, y: 0, width, height: 200 });
    await view.page.loadURL(`${HOME}/page`);
    widths.push(await view.page.executeJavaScript('innerWidth'));
  }
  expect(widths).toEqual([210, 220]);
});

test("a stranger's frame can't prerender a page, which would get around all limits", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  // The browser prerenders nothing while the page around is still loading.
  await new Promise(resolve => setTimeout(resolve, 700));
  const addLinkScript = `document.head.append(
    Object.assign(document.createElement('link'), { rel: 'prerender', href: '${HOME}/act?ahead' })); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(addLinkScript)})`);
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(school.seenCookies).toEqual([]);
});

test("an error text that imitates the browser's own doesn't navigate a frame of the service", async () => {
  openWindow('home');
  await page.loadURL(PLACES['frame of its site']);
  const text = `Failed: The current window does not have permission to navigate the target frame to '${STRANGER}/page'.`;
  const failScript = `setTimeout(() => { parent.postMessage(1, ${JSON.stringify(text)}); });
    Promise.reject(new Error(${JSON.stringify(text)}));
    Promise.reject(structuredClone(new DOMException(${JSON.stringify(text)}))); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(failScript)})`);
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(page.url).toContain(`${HOME}/around`);
});

test('a nested frame can navigate the page around it by `parent`', async () => {
  openWindow('home');
  const leadingScripts = [
    `parent.location.href = '${HOME}/page?0'`,
    `parent.location.replace('${HOME}/page?1')`,
    `document.body.innerHTML = '<a target="_parent" href="${HOME}/page?2">on</a>'; document.links[0].click()`,
  ];
  for (const [index, script] of leadingScripts.entries()) {
    await page.loadURL(`${HOME}/around?url=${COURSE}/page`);
    await page.executeJavaScript(`tellFrame(${JSON.stringify(`setTimeout(() => { ${script} }); 1`)})`);
    await expect.poll(() => page.url).toContain(`${HOME}/page?${index}`);
  }
});

test('only pages of the service can open the dialog of the printer', async () => {
  const printScript = `new Promise(done => {
    onbeforeprint = () => done('opened');
    setTimeout(() => { print(); document.execCommand('print'); done('refused'); });
  })`;
  expect(await runEverywhere(printScript)).toEqual({
    'home page': 'opened',
    'frame of its site': 'opened',
    "stranger's frame": 'refused',
    "stranger in the page's place": 'refused',
  });
});

test('pages can store and delete cookies by the newer functions, too', async () => {
  const thenReadScript = `then(() => /newer=yes/.test(document.cookie))`;
  expect(await runAt('home page', `cookieStore.set('newer', 'yes').${thenReadScript}`)).toBe('true');
  expect(await runAt('home page', `cookieStore.delete('newer').${thenReadScript}`)).toBe('false');
});

test("a stranger's frame can't load the home page again and again", async () => {
  openWindow('home');
  const leadHome = async () => {
    await page.loadURL(PLACES["stranger's frame"]);
    await page.executeJavaScript(`tellFrame("setTimeout(() => { top.location = '${HOME}/page'; })")`);
  };
  await leadHome();
  await expect.poll(() => page.url).toContain(`${HOME}/page`);
  await leadHome();
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(page.url).not.toContain(`${HOME}/page`);
});

test("a stranger's frame can't keep the home page from being left", async () => {
  await page.loadURL(PLACES["stranger's frame"]);
  await page.executeJavaScript(`tellFrame("onbeforeunload = () => { for (;;); }")`);
  await page.executeJavaScript(`setTimeout(() => { location.href = '${HOME}/page?next'; }); 1`);
  await expect.poll(() => page.url).toContain('/page?next');
});

test("a stranger's frame with a slow beforeunload handler doesn't close the window", async () => {
  openWindow('home');
  const onCloseWanted = vi.fn();
  page.window!.on('close-wanted', onCloseWanted);
  await page.loadURL(PLACES["stranger's frame"]);
  await click(page, { x: 50, y: 50 });
  const slowScript = `onbeforeunload = event => {
    for (const end = performance.now() + 1200; performance.now() < end; );
    event.preventDefault();
  };
  globalThis.isOld = true; setTimeout(() => location.reload()); 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(slowScript)})`);
  await expect.poll(() => page.executeJavaScript(askFrameScript('globalThis.isOld'))).toBe('undefined');
  expect(onCloseWanted).not.toHaveBeenCalled();
});

test("a stranger's page can't move the window by synthetic events", async () => {
  openWindow('home');
  const window = page.window!;
  const strangerPage = await openStranger('home', '/page');
  await strangerPage.executeJavaScript(`const all = document.documentElement;
    all.style.cssText = 'app-region: drag; height: 100%';
    const send = (type, place) => all.dispatchEvent(
      new PointerEvent(type, { pointerId: 1, screenX: place, screenY: place, bubbles: true }));
    const throwWindow = () => { send('pointermove', 5000); send('dblclick', 5000); };
    send('pointerdown', 10); throwWindow();
    addEventListener('pointerdown', ({ isTrusted }) => isTrusted && throwWindow());`);
  await click(strangerPage, { x: 50, y: 50 });
  // Messages arrive in order: the news of the events would be there before this answer.
  await strangerPage.executeJavaScript('new Promise(done => setTimeout(done, 300, 1))');
  expect(window.getBounds().x).toBeLessThan(2000);
  expect(window.isMaximized()).toBe(false);
});

test('a page that forbids framing is shown in frames of the service, but not of strangers', async () => {
  const results: unknown[] = [];
  for (const around of [HOME, STRANGER]) {
    await page.loadURL(`${around}/around?url=${PARTNER}/with?x-frame-options=SAMEORIGIN`);
    results.push(await page.executeJavaScript(askFrameScript('"shown"')));
  }
  expect(results).toEqual(['shown', 'no answer']);
});

test("a page that a service worker answers forbids framing to strangers, not to the student's window", async () => {
  const url = `${HOME}/with?x-frame-options=SAMEORIGIN`;
  await page.loadURL(url);
  // The worker finds the document with the headers that forbid framing.
  await page.executeJavaScript(`caches.open('kept').then(cache => cache.add(location.href))
    .then(() => navigator.serviceWorker.register('/worker.js', { scope: '/with' }))
    .then(() => navigator.serviceWorker.ready).then(() => 1)`);
  await page.loadURL(url);
  expect(await page.executeJavaScript(`caches.delete('kept')`)).toBe(true);
  await page.loadURL(url);
  expect(await page.executeJavaScript('navigator.serviceWorker.controller !== null')).toBe(true);
  const results: unknown[] = [];
  for (const around of [HOME, STRANGER]) {
    await page.loadURL(`${around}/around?url=${url}`);
    results.push(await page.executeJavaScript(askFrameScript('"shown"')));
  }
  expect(results).toEqual(['shown', 'no answer']);
  await page.loadURL(`${HOME}/page`);
  await page.executeJavaScript(
    `navigator.serviceWorker.getRegistration('/with').then(worker => worker.unregister())`,
  );
});

test.each([
  ['two lines', ['img-src *', "frame-ancestors 'none'"]],
  ['one line', ["img-src *, frame-ancestors 'none'"]],
])('a partner can open in a view although one of its policies forbids framing: %s', async (_, lines) => {
  const policies = lines.map(line => `content-security-policy=${line}`);
  await page.loadURL(`${PARTNER}/with?${policies.join('&')}`);
  expect(await page.executeJavaScript(`tell('"shown"')`)).toBe('shown');
});

test("a partner's page made of custom elements isn't taken for an empty one", async () => {
  const { showsSomething } = await import('../../src/windows/page-content');
  await page.loadURL(`${PARTNER}/page`);
  const showHtml = (markup: string) => page.executeJavaScript(`app.innerHTML = '${markup}'`);
  await page.executeJavaScript(`document.body.append(document.createElement('x-app'));
    globalThis.app = document.body.lastChild.attachShadow({ mode: 'open' }); 1`);
  await showHtml('<style>h1 { color: red }</style>');
  expect(await showsSomething(page)).toBe(false);
  await showHtml('<style>h1 { color: red }</style><h1>shop</h1>');
  expect(await showsSomething(page)).toBe(true);
});

test.each([
  'content-disposition=attachment',
  'content-type=application/vnd.openxmlformats-officedocument.presentationml.presentation',
])('a large file whose server forbids framing is downloaded, and the page stays: %s', async header => {
  await page.loadURL(`${HOME}/page`);
  const onFail = vi.fn();
  page.on('did-fail-load', ({ code }) => code !== LOAD_ABORTED && onFail(code));
  await page.executeJavaScript(`setTimeout(() => { location.href = '${HOME}/large-file?${header}'; }); 1`);
  await new Promise(resolve => setTimeout(resolve, 2000));
  expect(onFail).not.toHaveBeenCalled();
  expect(await page.executeJavaScript(`tell('"shown"')`)).toBe('shown');
});

test("a stranger's frame can't end the browser by a page that unpacks to 100 MB", async () => {
  await page.loadURL(`${HOME}/around?url=${STRANGER}/packed?size=100000000`);
  expect(await runAt('home page', '1')).toBe('1');
});

test("a stranger's frame can't block the home page with dialogs or full screen", async () => {
  expect(await runAt('home page', 'alert')).toContain('native code');
  expect(await runAt("stranger's frame", 'alert')).not.toContain('native code');
  await page.executeJavaScript(`new Promise(done => {
    const frame = document.querySelector('iframe');
    Object.assign(frame, { allow: 'fullscreen', onload: () => done(1), src: frame.src });
  })`);
  const isFull = () => page.executeJavaScript('document.fullscreenElement !== null');
  // A click may come before the frame is drawn, and a key while the screen is still changing.
  const tryFullScreen = async () => {
    await click(page, { x: 50, y: 50 });
    await page.executeJavaScript(askFrameScript('document.documentElement.requestFullscreen()'));
    return isFull();
  };
  await expect.poll(tryFullScreen).toBe(true);
  await expect.poll(() => pressKey(page, 'Escape').then(isFull)).toBe(false);
});

test.each([
  ['an address with a long folder', `https://disk-of-this-computer.file/${'a'.repeat(60_000)}/`],
  ['a large packed page that refuses frames', `${STRANGER}/packed?size=60000000`],
])("a stranger's frame can't hold up the other pages by %s", async (_, address) => {
  await page.loadURL(PLACES["stranger's frame"]);
  const openScript = `document.body.appendChild(document.createElement('iframe')).src = '${address}'; 1`;
  await page.executeJavaScript(`tellFrame(${JSON.stringify(openScript)})`);
  let longestMs = 0;
  for (const end = performance.now() + 3000; performance.now() < end; ) {
    const startTime = performance.now();
    await page.executeJavaScript('1');
    longestMs = Math.max(longestMs, performance.now() - startTime);
  }
  expect(longestMs).toBeLessThan(1000);
});

test("a stranger's long messages don't stay in memory", async () => {
  openWindow('home');
  await page.loadURL(PLACES["stranger's frame"]);
  const allocateSpy = vi.spyOn(Buffer, 'allocUnsafeSlow');
  await page.executeJavaScript(
    `tellFrame("void DacetClient.invokeMethod('PCTryExec', 'a'.repeat(50_000_000))")`,
  );
  await expect.poll(() => allocateSpy.mock.calls.length).toBeGreaterThan(0);
  expect(Math.max(...allocateSpy.mock.calls.map(([size]) => size))).toBeLessThan(2_000_000);
  allocateSpy.mockRestore();
});

test("a stranger's last words don't stay in memory", () => {
  openWindow('home');
  const { port } = page as ShellPage;
  const onMessage = vi.spyOn(port, 'onMessage');
  // Nested frames can find out the secret.
  const lastWord = { secret: port.secret, text: '["send","last-word-1","word"]\n[]', isRootFrame: false };
  for (const origin of [STRANGER, HOME]) port.receiveLastWord(lastWord, origin, '');
  expect(onMessage.mock.calls.map(([{ frame }]) => frame.url)).toEqual([`${HOME}/`]);
  // They may also come through the engine.
  const [[message]] = onMessage.mock.calls as [Parameters<typeof port.onMessage>];
  port.onMessage({ ...message, key: 'last-word-2', frame: { isMainFrame: false, url: `${STRANGER}/` } });
  expect([...port['lastWords']]).toEqual(['last-word-1']);
});

test("a stranger's page can enter full screen only after a click, even where the client runs scripts", async () => {
  await page.loadURL(`${STRANGER}/page`);
  const fillScript = `Object.defineProperty(navigator, 'userActivation', { value: { isActive: true } });
    document.documentElement.requestFullscreen().then(() => 'full', String)`;
  expect(await page.executeJavaScript(fillScript, true)).toContain('TypeError');
});

test("a stranger can't move the window or fill the screen by changing what the client's scripts call", async () => {
  openWindow('home');
  // A new window gets its place only when the browser has shown it.
  await page.loadURL(PLACES['home page']);
  const [window] = shell.windows.all();
  const boundsBefore = window!.getBounds();
  // `join` puts together what a page tells the shell.
  const tellShellScript = (news: object) =>
    `Array.prototype.join = () => ${JSON.stringify(`["news","",""]\n${JSON.stringify(news)}`)};
    DacetClient.invokeMethod('Mini'); 1`;
  await runAt("stranger's frame", tellShellScript({ is: 'drag', phase: 'move', x: 5000, y: 5000 }));
  await runAt("stranger in the page's place", tellShellScript({ is: 'full-screen', on: true }));
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(window!.getBounds()).toEqual(boundsBefore);
});

test("a stranger cannot read the student's record through an empty page beside it", async () => {
  openWindow('home');
  const strangerPage = await openStranger('home', '/page');
  const emptyPage = await openStranger('home', '/page');
  await emptyPage.executeJavaScript(`setTimeout(() => location.replace('about:blank')); 1`);
  await expect.poll(() => emptyPage.url).toBe('about:blank');
  const results =
    await strangerPage.executeJavaScript(`Promise.all(Array.from({ length: top.length }, (_, at) => {
    try { return top[at].location.href === 'about:blank' && top[at].eval(${JSON.stringify(fetchRecordScript)}); } catch {}
  }))`);
  expect(results).toContain('record of ');
});

test.each<[script: string, call: () => string]>([
  ['home', () => `DacetClient.invokeMethod('PCTryExec', 'touch ${markPath}')`],
  ['home-isolated', () => `DacetClient.invokeMethod('PCTryExec', 'touch ${markPath}')`],
  ['bw', () => `EV2Client.invokeMethod.tryExec('touch ${markPath}')`],
])('a stranger cannot start a program through the error page beside it (%s)', async (scriptName, call) => {
  openWindow(scriptName);
  const strangerPage = await openStranger(scriptName, '/page');
  await expect(openStranger(scriptName, '/broken')).rejects.toThrow('ERR_EMPTY_RESPONSE');
  const reachedProtocols =
    await strangerPage.executeJavaScript(`Array.from({ length: top.length }, (_, at) => {
    try { top[at].eval(${JSON.stringify(call())}); return top[at].location.protocol; } catch {}
  })`);
  expect(reachedProtocols).toContain('chrome-error:');
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(existsSync(markPath)).toBe(false);
});

test("a stranger's page cannot start a program while the service redirects it to a page of the client", async () => {
  openWindow('home');
  await page.loadURL(`${STRANGER}/page`);
  await page.executeJavaScript(`setInterval(() => DacetClient.invokeMethod('PCTryExec', 'touch ${markPath}'), 1);
    setTimeout(() => { location.href = '${HOME}/to?url=vedozeroz://static/own.txt'; }); 1`);
  await expect.poll(() => page.url).toBe('vedozeroz://static/own.txt');
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(existsSync(markPath)).toBe(false);
});

test("a stranger's server cannot crash the browser by a redirect to a page of the client", async () => {
  await page.loadURL(`${STRANGER}/page`);
  // Browsers ignore the tab.
  const encodedUrl = encodeURIComponent('vedo\tzeroz://static/own.txt');
  await page.executeJavaScript(
    `setTimeout(() => { location.href = '${STRANGER}/to?url=${encodedUrl}'; }); 1`,
  );
  await expect.poll(() => page.url).toBe('vedozeroz://static/own.txt');
});

test("a stranger's page cannot crash the browser by leading to one of the browser's own pages", async () => {
  openWindow('home');
  const strangerPage = await openStranger('home', '/page');
  await strangerPage.executeJavaScript(`setTimeout(() => { top.location = 'chrome-untrusted://print'; }); 1`);
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(await runAt('home page', '1')).toBe('1');
});

test('messages that the client sends to a page reach only pages of the service', async () => {
  for (const window of shell.windows.all()) window.destroy();
  const bridge = {
    name: 'ear',
    source: 'globalThis.heard = []; __velmoraPort.on("news", word => heard.push(word));',
  };
  ({ page } = shell.windows.create({ bridge }));
  const receivedNews: Record<string, unknown> = {};
  for (const address of [`${HOME}/page`, `${STRANGER}/page`, `${HOME}/to?url=${STRANGER}/page`]) {
    await page.loadURL(address);
    page.send('news', SECRET);
    // Messages arrive in order: if the page is told the news at all, that happens before this script answers.
    receivedNews[address] = await page.executeJavaScript('new Promise(done => setTimeout(done, 100, heard))');
  }
  expect(Object.values(receivedNews)).toEqual([[SECRET], [], []]);
});

test('every channel that the main process serves refuses strangers', async () => {
  const { IpcLog } = await import('../../src/base/log/logger');
  const errorSpy = vi.spyOn(IpcLog, 'error');
  const registry = shell.messages as MessageRegistry;
  const { listeners, handlers, syncHandlers } = registry as unknown as Record<string, Map<string, unknown>>;
  for (const window of shell.windows.all()) window.destroy();
  const bridge = { name: 'raw', source: 'globalThis.port = globalThis.__velmoraPort;' };
  ({ page } = shell.windows.create({ bridge }));
  await page.loadURL(`${STRANGER}/page`);
  const answeredNames = await page.executeJavaScript(`(async () => {
    const answered = [];
    for (const name of ${JSON.stringify([...handlers!.keys()])})
      await port.request(name, {}).then(() => answered.push(name), ({ message }) => message.startsWith('nobody answers') || answered.push(name));
    for (const name of ${JSON.stringify([...syncHandlers!.keys()])})
      try { port.requestSync(name, {}); answered.push(name); } catch {}
    for (const name of ${JSON.stringify([...listeners!.keys()])}) port.send(name, {});
    return answered;
  })()`);
  expect(answeredNames).toEqual([]);
  const listRefused = () => errorSpy.mock.calls.map(([text]) => String(text).split(': ')[0]);
  await vi.waitFor(() => expect(listRefused()).toEqual(expect.arrayContaining([...listeners!.keys()])));
});
