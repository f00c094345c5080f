/**
 * What only a real display shows: the client's windows in the task bar, how pages leave full screen, and the browser's
 * own questions.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { click, crashPage } from '../../driver/input';
import { type MemoryDisplay, openDisplay } from '../../scripts/display';
import { ensurePrograms } from '../../scripts/system-packages';
import { createSilenceFile } from '../../service/wav';
import type { ShellWindow } from '../../src/shell/windows/window';
import { createFolder, type RealShell, startRealShell } from '../support/real-shell';

const ICON = fileURLToPath(new URL('../../static/icon.png', import.meta.url));

let display: MemoryDisplay;
let real: RealShell;
/** The D-Bus session over which desktops send media keys to programs. */
let bus: ChildProcess;
beforeAll(async () => {
  ensurePrograms({
    '/usr/bin/xprop': 'x11-utils',
    '/usr/bin/xdotool': 'xdotool',
    '/usr/bin/dbus-daemon': 'dbus-daemon',
    '/usr/bin/dbus-send': 'dbus-bin',
  });
  const folder = createFolder();
  const busAddress = `unix:path=${folder}/bus`;
  bus = spawn('dbus-daemon', ['--session', '--nofork', `--address=${busAddress}`], { stdio: 'ignore' });
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', busAddress);
  display = await openDisplay();
  vi.stubEnv('DISPLAY', display.name);
  vi.stubEnv('VELMORA_HEADLESS', undefined);
  vi.stubEnv('VELMORA_WITHOUT_X11', undefined);
  real = await startRealShell(folder, [], true);
});
afterAll(async () => {
  await real?.[Symbol.asyncDispose]();
  display?.close();
  bus?.kill();
  vi.unstubAllEnvs();
});

const runXprop = (...args: string[]) => execFileSync('xprop', args, { encoding: 'utf8' });

/** The windows that the task bar lists, each with its name and the widths of its icons. */
function readTaskBar(): { name: string; icons: number[] }[] {
  const windowIds = runXprop('-root', '_NET_CLIENT_LIST').match(/0x[0-9a-f]+/g) ?? [];
  return windowIds
    .map(id => runXprop('-id', id, '-notype', 'WM_NAME', '_NET_WM_NAME', '_NET_WM_ICON', '_NET_WM_STATE'))
    .filter(properties => !properties.includes('SKIP_TASKBAR'))
    .map(properties => ({
      name: /_NET_WM_NAME = "(\w*)/.exec(properties)?.[1] ?? '',
      icons: [...properties.matchAll(/Icon \((\d+) x/g)].map(([, width]) => Number(width)),
    }));
}

test('each window is in the task bar once it is shown, with its own name and a sharp icon', async () => {
  for (const window of real.shell.windows.all()) window.destroy();
  const open = async (title: string) => {
    const window = real.shell.windows.create({ title, icon: ICON, show: false });
    await window.page.loadURL(real.servePage('x'));
    window.show();
    return window;
  };
  await open('Home');
  await expect.poll(readTaskBar).toEqual([{ name: 'Home', icons: [64] }]);
  await open('Lesson');
  await expect.poll(readTaskBar).toEqual([
    { name: 'Home', icons: [64] },
    { name: 'Lesson', icons: [64] },
  ]);
});

test('a minimised window that is hidden leaves the desktop, and comes back in its own size', async () => {
  const window = real.shell.windows.create({ title: 'Minimised', width: 500, height: 300 });
  onTestFinished(() => window.destroy());
  await window.page.loadURL(real.servePage('x'));
  const isListed = () => readTaskBar().some(({ name }) => name === 'Minimised');
  await expect.poll(isListed).toBe(true);
  window.minimize();
  await window.whenShown();
  window.hide();
  await expect.poll(isListed).toBe(false);
  window.show();
  await expect.poll(isListed).toBe(true);
  await expect
    .poll(() => window.page.executeJavaScript('[innerWidth, document.hidden]'))
    .toEqual([500, false]);
});

test('a window that takes the place of another one has the focus', async () => {
  const open = async () => {
    const window = real.shell.windows.create({ show: false });
    await window.page.loadURL(real.servePage('x'));
    window.show();
    await window.whenShown();
    return window;
  };
  const home = await open();
  await expect.poll(() => home.page.isFocused()).toBe(true);
  const room = await open();
  await expect.poll(() => room.page.isFocused()).toBe(true);
  home.hide();
  await expect.poll(() => room.isFocused()).toBe(true);
  for (const window of [home, room]) window.destroy();
});

test.each(['by its own script', 'at Esc'])(
  'a page that has filled the screen leaves full screen %s',
  async how => {
    const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300, frame: false });
    await window.page.loadURL(
      real.servePage(`<script>heard = []
        for (const type of ['fullscreenchange', 'webkitfullscreenchange', 'keydown', 'keyup'])
          addEventListener(type, () => heard.push(type))</script>`),
    );
    await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Film');
    await window.page.executeJavaScript('document.body.requestFullscreen()', true);
    await expect.poll(() => window.isFullScreen()).toBe(true);
    if (how === 'at Esc') execFileSync('xdotool', ['key', 'Escape']);
    else await window.page.executeJavaScript('void document.exitFullscreen()');
    const fillsScreen = () => window.page.executeJavaScript('document.fullscreenElement !== null');
    await expect.poll(fillsScreen).toBe(false);
    expect(window.isFullScreen()).toBe(false);
    const readEvents = () => window.page.executeJavaScript('heard');
    await expect.poll(readEvents).toEqual(['fullscreenchange', 'fullscreenchange']);
    window.destroy();
  },
);

test('Escape ends the full screen of a frame even before the page around it hears of it', async () => {
  const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300 });
  const filmUrl = real.servePage('<html onclick="document.documentElement.requestFullscreen()">film');
  await window.page.loadURL(real.servePage(`<iframe src="${filmUrl}" allow="fullscreen"></iframe>`));
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Film');
  const fillsScreen = () => window.page.executeJavaScript('document.fullscreenElement !== null');
  // The browser doesn't get stuck each time.
  for (const round of ['1', '2', '3', '4']) {
    await window.page.executeJavaScript(`{
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        if (!document.fullscreenElement) return port2.postMessage(0);
        document.title = ${round};
        dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
      };
      port2.postMessage(0);
    }`);
    await click(window.page, { x: 60, y: 60 });
    await expect.poll(() => window.page.title).toBe(round);
    await expect.poll(fillsScreen).toBe(false);
    await expect.poll(() => window.isFullScreen()).toBe(false);
  }
  window.destroy();
});

test('a player in a frame leaves full screen by its own button', async () => {
  const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300 });
  const filmUrl =
    real.servePage(`<html onclick="document.fullscreenElement ? document.exitFullscreen().then(() => parent.postMessage('left', '*'))
    : document.documentElement.requestFullscreen()">film`);
  await window.page.loadURL(
    real.servePage(`<iframe src="${filmUrl}" allow="fullscreen"></iframe>
      <script>heard = 0; addEventListener('message', ({ data }) => { if (data === 'left') heard += 1; })</script>`),
  );
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Film');
  for (const round of [1, 2]) {
    await click(window.page, { x: 60, y: 60 });
    await expect.poll(() => window.isFullScreen()).toBe(true);
    await click(window.page, { x: 60, y: 60 });
    await expect.poll(() => window.page.executeJavaScript('heard')).toBe(round);
    await expect.poll(() => window.isFullScreen()).toBe(false);
  }
  window.destroy();
});

test.each([
  ['the page'],
  ['a frame'],
  ['a frame whose `contentWindow` was read before it loaded', 'const kept = frames[0]'],
])("the browser's own player in %s gives back the screen", async (where, script = '') => {
  const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300 });
  const filmHtml = `<video controls disablepictureinpicture controlslist="nodownload noplaybackrate"
      muted autoplay style="position: fixed; inset: 0; width: 100%; height: 100%"></video>
    <script>
      const canvas = document.createElement('canvas');
      const picture = canvas.getContext('2d');
      setInterval(() => picture.fillRect(0, 0, 300, 150), 100);
      document.querySelector('video').srcObject = canvas.captureStream();
    </script>`;
  const frameHtml = () =>
    `<iframe src="${real.servePage(filmHtml)}" allow="fullscreen"
      style="position: fixed; inset: 0; width: 100%; height: 100%; border: 0"></iframe><script>${script}</script>`;
  await window.page.loadURL(real.servePage(where === 'the page' ? filmHtml : frameHtml()));
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Film');
  for (const way of ['Escape', 'its button']) {
    const fillScreen = () => click(window.page, { x: 475, y: 275 }).then(() => window.isFullScreen());
    await expect.poll(fillScreen, { interval: 1000 }).toBe(true);
    // The button has left this place, where a click on it would keep the student in full screen.
    await click(window.page, { x: 1895, y: 1055 });
    if (way === 'Escape') execFileSync('xdotool', ['key', way]);
    else await click(window.page, { x: 1890, y: 30 });
    await expect.poll(() => window.isFullScreen()).toBe(false);
    await expect.poll(() => window.page.executeJavaScript('innerWidth')).toBe(500);
  }
  window.destroy();
});

test('a film in a frame, which the browser draws above all views, leaves full screen for a question', async () => {
  const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300 });
  onTestFinished(() => window.destroy());
  await window.page.loadURL(real.servePage('x'));
  const addView = async (x: number, html: string) => {
    const view = real.shell.windows.createView();
    view.setBounds({ x, y: 0, width: 200, height: 200 });
    // As an overlay does until its page has loaded.
    view.setClickThrough(true);
    window.addView(view);
    await view.page.loadURL(real.servePage(html));
    view.setClickThrough(false);
    return view;
  };
  const filmUrl = real.servePage(
    '<html onclick="document.documentElement.requestFullscreen()">film',
    'film.localhost',
  );
  const { page } = await addView(0, `<iframe src="${filmUrl}" allow="fullscreen"></iframe>`);
  const fillScreen = () => click(page, { x: 50, y: 50 }).then(() => window.isFullScreen());
  await expect.poll(fillScreen, { interval: 1000 }).toBe(true);
  // Else Esc would have no effect.
  await expect.poll(() => page.isFocused()).toBe(true);
  const question = await addView(300, 'question');
  await expect.poll(() => window.isFullScreen()).toBe(false);
  await expect.poll(fillScreen, { interval: 1000 }).toBe(true);
  window.raiseView(question);
  await expect.poll(() => window.isFullScreen()).toBe(false);
});

test('the keys for "play" and "pause", which headsets have too, leave films alone', async () => {
  const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300 });
  const filmUrl = `data:audio/wav;base64,${Buffer.from(createSilenceFile(10)).toString('base64')}`;
  await window.page.loadURL(real.servePage(`<audio src="${filmUrl}">`));
  await window.page.executeJavaScript(`document.querySelector('audio').play()`, true);
  // Until then the browser would have offered the film to the desktop.
  await new Promise(resolve => setTimeout(resolve, 2000));
  const busName = 'org.freedesktop.DBus';
  const programNames = execFileSync('dbus-send', [
    '--print-reply',
    `--dest=${busName}`,
    '/',
    `${busName}.ListNames`,
  ]);
  expect(String(programNames)).not.toContain('org.mpris');
  window.destroy();
});

test('a page can be clicked until the next one has come, and after a link that saves a file', async () => {
  const server = createServer(({ url }, response) => {
    if (url === '/file') response.writeHead(200, { 'content-type': 'application/zip' }).end('zip');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const window = real.shell.windows.create({ title: 'Links', width: 500, height: 300, x: 100, y: 100 });
  window.keepPicture(() => new Promise<void>(resolve => window.page.once('dom-ready', resolve)));
  await window.page.loadURL(real.servePage('x'));
  await window.page.executeJavaScript(`addEventListener('mousedown', () => (document.title += 'x')); 1`);
  const countClicks = () => window.page.title.length;
  const clickOnce = () => void execFileSync('xdotool', ['mousemove', '300', '250', 'click', '1']);
  const wait = () => new Promise(resolve => setTimeout(resolve, 300));
  // The browser may miss the first click after its start.
  for (clickOnce(); countClicks() === 0; clickOnce()) await wait();
  for (const path of ['file', 'silent']) {
    await window.page.executeJavaScript(`location.href = 'http://127.0.0.1:${port}/${path}'; 1`);
    await wait();
    const countBefore = countClicks();
    clickOnce();
    await expect.poll(countClicks).toBe(countBefore + 1);
  }
  window.destroy();
  server.close();
});

test('a game gets all pointer events of a drag, even of one that ends outside its frame', async () => {
  const window = real.shell.windows.create({ title: 'Pieces', width: 500, height: 300, x: 100, y: 100 });
  onTestFinished(() => window.destroy());
  await window.page.loadURL(real.servePage('x'));
  const view = real.shell.windows.createView();
  view.setBounds({ x: 0, y: 0, width: 200, height: 300 });
  window.addView(view);
  // As games do, it keeps the browser from selecting text and dragging pictures.
  const gameHtml = `<body style="margin: 0; height: 100px"><p id="basket" style="margin: 50px 0 0">basket</p><script>
    const say = text => (parent.document.title = text);
    onpointerdown = event => (event.preventDefault(), say('held'));
    basket.onpointerenter = ({ buttons }) => buttons && say('over the basket');
    onpointerup = ({ clientX }) => say(parent.document.title + ', let go at ' + clientX);
  </script>`;
  const host = 'game.localhost';
  const frameHtml = `<iframe src="${real.servePage(gameHtml, host)}" style="position: fixed; inset: 0; border: 0"></iframe>`;
  await view.page.loadURL(real.servePage(frameHtml, host));
  const useMouse = (...steps: (string | number)[]) => execFileSync('xdotool', steps.map(String));
  const press = () => {
    useMouse('mouseup', 1, 'mousemove', 120, 120, 'mousedown', 1);
    return view.page.title;
  };
  await expect.poll(press, { interval: 500 }).toBe('held');
  useMouse('mousemove', 120, 160, 'sleep', 0.2, 'mousemove', 400, 300, 'sleep', 0.2, 'mousemove', 700, 500);
  useMouse('sleep', 0.2, 'mouseup', 1);
  await expect.poll(() => view.page.title).toBe('over the basket, let go at 600');
});

test.each(['hangs', 'is about to close'])('a page that %s gives back the screen', async how => {
  const originalLimit = real.shell.windows.busyLimitMs;
  real.shell.windows.busyLimitMs = 500;
  const window = real.shell.windows.create({ title: 'Film', width: 500, height: 300 });
  window.on('close-wanted', question => question.prevent());
  await window.page.loadURL(real.servePage('x'));
  await window.page.executeJavaScript('document.body.requestFullscreen()', true);
  await expect.poll(() => window.isFullScreen()).toBe(true);
  if (how === 'hangs') window.page.executeJavaScript('for (;;);').catch(() => {});
  else (window as ShellWindow).closeForUser();
  await expect.poll(() => window.isFullScreen()).toBe(false);
  window.destroy();
  real.shell.windows.busyLimitMs = originalLimit;
});

test("F5 in a frame without scripts doesn't close the window", async () => {
  const window = real.shell.windows.create({ title: 'Typing', width: 500, height: 300 });
  const onCloseWanted = vi.fn();
  window.on('close-wanted', onCloseWanted);
  await window.page.loadURL(real.servePage('<iframe sandbox srcdoc="<input>"></iframe>'));
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Typing');
  await click(window.page, { x: 40, y: 30 });
  execFileSync('xdotool', ['key', 'F5']);
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(onCloseWanted).not.toHaveBeenCalled();
  window.destroy();
});

test("a stranger's server cannot cover the window with a question for a password", async () => {
  let isAsked = false;
  const strangerServer = createServer((_, response) => {
    isAsked = true;
    response.writeHead(401, { 'www-authenticate': 'Basic' }).end();
  });
  await new Promise<void>(resolve => strangerServer.listen(0, '127.0.0.1', resolve));
  const strangerUrl = `http://127.0.0.1:${(strangerServer.address() as AddressInfo).port}/`;
  real.shell.network.setOwnPages({ includes: url => !url.startsWith(strangerUrl), domains: () => [] });
  const window = real.shell.windows.create({ title: 'Asked', width: 500, height: 300 });
  await window.page.loadURL(real.servePage('x'));
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Asked');
  await window.page.executeJavaScript(`addEventListener('keydown', ({ key }) => (document.title = key));
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${strangerUrl}' })); 1`);
  await expect.poll(() => isAsked).toBe(true);
  // The question would be there by then, and take the key.
  await new Promise(resolve => setTimeout(resolve, 1000));
  execFileSync('xdotool', ['key', 'a']);
  await expect.poll(() => window.page.title).toBe('a');
  window.destroy();
  strangerServer.close();
});

test('a page that asks where the student is gets an answer, and the browser shows no question over it', async () => {
  const window = real.shell.windows.create({ title: 'Place', width: 500, height: 300 });
  onTestFinished(() => window.destroy());
  await window.page.loadURL(real.servePage('x'));
  const askPositionScript = `new Promise(done => navigator.geolocation.getCurrentPosition(done, ({ code }) => done(code)))`;
  expect(await window.page.executeJavaScript(askPositionScript)).toBe(1);
});

test('after a sign-in, the browser covers the page with no offer to save the password', async () => {
  const window = real.shell.windows.create({ title: 'Sign', width: 900, height: 600 });
  onTestFinished(() => window.destroy());
  // The browser makes its offer only over a page that shows something.
  const nextUrl = real.servePage(
    `<title>next</title>Welcome<script>onclick = () => (document.title = 'clicked')</script>`,
  );
  await window.page.loadURL(
    real.servePage(`<form action="${nextUrl}" method="post"><input><input type="password"><button>`),
  );
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Sign');
  await click(window.page, { x: 60, y: 20 });
  execFileSync('xdotool', ['type', 'student\tsecret\n']);
  await expect.poll(() => window.page.title).toBe('next');
  // The offer would be there by then, in the right half of the window.
  await new Promise(resolve => setTimeout(resolve, 2000));
  execFileSync('xdotool', ['mousemove', '1200', '330', 'click', '1']);
  await expect.poll(() => window.page.title).toBe('clicked');
});

test("a page of the service can open the printer's dialog", async () => {
  const pageUrl = real.servePage(`<html onclick="this.onclick = null; setTimeout(print)"><script>
    onbeforeprint = () => (document.title = 'printed')</script>`);
  const { hostname } = new URL(pageUrl);
  real.shell.network.setOwnPages({ includes: () => true, domains: () => [hostname] });
  const window = real.shell.windows.create({ title: 'Marks', width: 500, height: 300 });
  // Its dialog would hold up the pages of the next tests.
  onTestFinished(() => window.destroy());
  await window.page.loadURL(pageUrl);
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe('Marks');
  await click(window.page, { x: 60, y: 60 });
  // The page tells nothing until the dialog is closed. The dialog lies in the middle of the screen, and doesn't always have
  // the keyboard before it is clicked.
  const closeDialog = () => {
    execFileSync('xdotool', ['mousemove', '765', '540', 'click', '1', 'key', 'Escape']);
    return window.page.title;
  };
  await expect.poll(closeDialog, { interval: 500 }).toBe('printed');
});

let askerCount = 0;

/** A window, and a stranger's page over it that runs the code. */
async function openAsker(code: string) {
  askerCount += 1;
  // The task bar may still list the last one.
  const title = `Asked${askerCount}`;
  real.shell.network.setOwnPages({ includes: url => !url.includes('asker.'), domains: () => [] });
  const window = real.shell.windows.create({ title, width: 500, height: 300 });
  await window.page.loadURL(real.servePage('x'));
  const view = real.shell.windows.createView();
  window.addView(view);
  await view.page.loadURL(real.servePage('view', 'asker.localhost'));
  await expect.poll(() => readTaskBar().at(-1)?.name).toBe(title);
  onTestFinished(() => {
    window.destroy();
    view.destroy();
  });
  view.page.executeJavaScript(`setTimeout(() => { ${code} }); 1`).catch(() => {});
  await expect.poll(() => real.shell.windows.isDialogOpen).toBe(true);
  /** Presses the dialog's button, as soon as there is a dialog. A key would go to whichever window has the keyboard. */
  const answerDialog = async () => {
    await expect.poll(() => real.shell.windows.isDialogOpen).toBe(true);
    const { session } = await (window as ShellWindow).host;
    await session.send('Page.handleJavaScriptDialog', { accept: true });
  };
  return { window, view, answerDialog };
}

const createFrameScript = (code: string) =>
  `document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: '<script>${code}</script>' }))`;

test.each([
  ['its script never ends', 'for (;;) alert()'],
  ['it always asks again', 'setInterval(alert)'],
  ['a frame in it never ends', createFrameScript('for (;;) alert()')],
  ['a frame in it always asks again', createFrameScript('setInterval(alert)')],
])('a page that shows dialogs without end is ended after some of them: %s', async (_, code) => {
  const { window, view, answerDialog } = await openAsker(code);
  const onCrash = vi.fn();
  view.page.on('process-gone', onCrash);
  for (let dialog = 0; dialog < 10; dialog += 1) {
    expect(onCrash).not.toHaveBeenCalled();
    await answerDialog();
  }
  await expect.poll(() => onCrash.mock.calls.length).toBe(1);
  expect(real.shell.windows.isDialogOpen).toBe(false);
  // The window's own page may still ask.
  const whenAnswered = window.page.executeJavaScript('confirm()');
  await answerDialog();
  expect(await whenAnswered).toBe(true);
});

test('a window that is closed while it shows a dialog emits its event, and the next window opens', async () => {
  const home = real.shell.windows.create({ title: 'Home' });
  const { window } = await openAsker('alert()');
  const onClose = vi.fn();
  window.on('close', onClose);
  execFileSync('xdotool', ['key', 'alt+F4']);
  await expect.poll(() => window.isDestroyed).toBe(true);
  expect(onClose).toHaveBeenCalledOnce();
  const next = real.shell.windows.create({ title: 'Next' });
  await next.page.loadURL(real.servePage('x'));
  await expect.poll(() => readTaskBar().map(({ name }) => name)).toContain('Next');
  for (const window of [home, next]) window.destroy();
});

test('a page that shows dialogs without end shows none once it is closed', async () => {
  const { window, view } = await openAsker('setInterval(alert)');
  view.destroy();
  await new Promise(resolve => setTimeout(resolve, 1000));
  expect(real.shell.windows.isDialogOpen).toBe(false);
  expect(await window.page.executeJavaScript('1')).toBe(1);
});

test('a page does not count as hanging while the student reads its dialog', async () => {
  const originalLimit = real.shell.windows.busyLimitMs;
  real.shell.windows.busyLimitMs = 500;
  const { view, answerDialog } = await openAsker(`alert('Read this'); document.title = 'read'`);
  const onHang = vi.fn();
  view.page.on('unresponsive', onHang);
  await new Promise(resolve => setTimeout(resolve, 4000));
  await answerDialog();
  await expect.poll(() => view.page.title).toBe('read');
  expect(onHang).not.toHaveBeenCalled();
  real.shell.windows.busyLimitMs = originalLimit;
});

test('a dialog stays open when other pages of its process are closed or replaced meanwhile', async () => {
  const originalLimit = real.shell.windows.busyLimitMs;
  real.shell.windows.busyLimitMs = 500;
  const { window, view, answerDialog } = await openAsker('alert()');
  await answerDialog();
  const [closedView, replacedView] = [real.shell.windows.createView(), real.shell.windows.createView()];
  for (const neighbour of [closedView, replacedView]) {
    window.addView(neighbour);
    await neighbour.page.loadURL(view.page.url);
  }
  view.page.on('console-message', () => {
    closedView.destroy();
    replacedView.page.loadURL(view.page.url).catch(() => {});
  });
  const whenAnswered = view.page.executeJavaScript(`console.log('They may go'); confirm()`);
  await new Promise(resolve => setTimeout(resolve, 4000));
  await answerDialog();
  expect(await whenAnswered).toBe(true);
  replacedView.destroy();
  real.shell.windows.busyLimitMs = originalLimit;
});

test('a page that shows a dialog can be replaced, and the others of its process live on', async () => {
  const { window, view, answerDialog } = await openAsker('alert()');
  await answerDialog();
  const neighbour = real.shell.windows.createView();
  window.addView(neighbour);
  await neighbour.page.loadURL(view.page.url);
  const onCrash = vi.fn();
  neighbour.page.on('process-gone', onCrash);
  await view.page.executeJavaScript('setTimeout(() => alert()); 1');
  await expect.poll(() => real.shell.windows.isDialogOpen).toBe(true);
  await view.page.loadURL(real.servePage('next', 'asker.localhost'));
  expect(await neighbour.page.executeJavaScript('1')).toBe(1);
  expect(onCrash).not.toHaveBeenCalled();
  neighbour.destroy();
});

test('a hidden window shows no dialogs, because nobody could answer them', async () => {
  const { window, view } = await openAsker(`alert(); document.title = 'read'`);
  window.hide();
  await expect.poll(() => view.page.title).toBe('read');
  expect(await view.page.executeJavaScript('confirm()')).toBe(false);
});

test('the dialog of a page that crashes is closed', async () => {
  const { view } = await openAsker('alert()');
  crashPage(view.page);
  await expect.poll(() => real.shell.windows.isDialogOpen).toBe(false);
});
