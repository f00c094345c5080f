import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { click, drag, hover, swipe, typeText } from '../../driver/input';
import { HOST_PAGE_HOSTNAME } from '../../src/shell/engine/host-server';
import type { ShellPage } from '../../src/shell/pages/page';
import type { Window, WindowEvents, WindowOptions } from '../../src/shell/types';
import { createFolder, type RealShell, startRealShell } from '../support/real-shell';

let real: RealShell;
beforeAll(async () => {
  real = await startRealShell();
});
afterAll(() => real[Symbol.asyncDispose]());

async function open(options: WindowOptions, html = 'x'): Promise<Window> {
  const window = real.shell.windows.create(options);
  await window.page.loadURL(real.servePage(html));
  return window;
}

const createSizeReader = (window: Window) => () => window.page.executeJavaScript('[innerWidth, innerHeight]');

/** Closes a window as the engine does when the user closes it. */
async function closeByUser(window: Window): Promise<void> {
  const { host } = window as never as {
    host: Promise<{ session: { send(method: string): Promise<unknown> } }>;
  };
  (await host).session.send('Page.close').catch(() => {});
}

/** After a refused close the engine needs a moment before the next one. No user is that quick. */
const waitAfterRefusal = () => new Promise(resolve => setTimeout(resolve, 100));

test("a window's new size and place can be read at once, and the window follows", async () => {
  const window = await open({ width: 500, height: 300, minWidth: 400, minHeight: 200, frame: false });
  expect(window.getContentSize()).toEqual({ width: 500, height: 300 });
  await expect.poll(createSizeReader(window)).toEqual([500, 300]);
  window.setSize(0, 0);
  expect(window.getSize()).toEqual({ width: 400, height: 200 });
  await expect.poll(createSizeReader(window)).toEqual([400, 200]);
  window.setMaximumSize(450, 250);
  window.setSize(1000, 1000);
  expect(window.getSize()).toEqual({ width: 450, height: 250 });
  window.setMaximumSize(0, 0);
  window.setBounds({ x: 30, y: 40, width: 610, height: 420 });
  expect(window.getBounds()).toEqual({ x: 30, y: 40, width: 610, height: 420 });
  await expect.poll(createSizeReader(window)).toEqual([610, 420]);
  window.destroy();
});

test('windows that the wheel has zoomed have their usual size after the next start', async () => {
  const folder = createFolder();
  const profileFolder = join(folder, 'engine', 'Default');
  mkdirSync(profileFolder, { recursive: true });
  const zoomed = { x: { [HOST_PAGE_HOSTNAME]: { last_modified: '1', zoom_level: -1 } } };
  writeFileSync(
    join(profileFolder, 'Preferences'),
    JSON.stringify({ partition: { per_host_zoom_levels: zoomed } }),
  );
  await using nextShell = await startRealShell(folder);
  const window = nextShell.shell.windows.create({ width: 500, height: 300 });
  await window.page.loadURL(nextShell.servePage('x'));
  expect(await createSizeReader(window)()).toEqual([500, 300]);
});

test('absurdly large sizes and captures do not harm the client', async () => {
  const window = await open({ width: 500, height: 300 });
  const everything = { x: 0, y: 0, width: 1e12, height: 1e12 };
  const captureSize = async () => (await window.page.capture(everything)).size;
  await expect.poll(captureSize).toEqual({ width: 500, height: 300 });
  window.setMinimumSize(1e12, 1e12);
  window.setBounds({ x: 1e12, y: Number.NaN });
  await (await window.page.capture()).toPNG();
  expect(await window.page.executeJavaScript('1 + 1')).toBe(2);
  window.destroy();
});

test('a maximised window has the size of the screen, and later returns to its old place', async () => {
  const place = { x: 30, y: 40, width: 500, height: 300 };
  const window = await open(place);
  const onResize = vi.fn();
  window.on('resize', onResize);
  window.maximize();
  await expect.poll(() => window.getBounds()).toEqual({ x: 0, y: 0, width: 1920, height: 1080 });
  expect(window.getContentSize()).toEqual({ width: 1920, height: 1080 });
  await expect.poll(() => onResize.mock.calls.length).toBe(1);
  window.setBounds({ width: 600 });
  expect(window.getSize().width).toBe(1920);
  window.unmaximize();
  expect(window.getBounds()).toEqual({ ...place, width: 600 });
  await expect.poll(createSizeReader(window)).toEqual([600, 300]);
  window.destroy();
});

test("each change of a window's state emits its event once", async () => {
  const window = await open({ width: 500, height: 300, show: false });
  expect(window.isFocused()).toBe(false);
  const emitted: string[] = [];
  const events: (keyof WindowEvents)[] = [
    'show',
    'hide',
    'maximize',
    'unmaximize',
    'minimize',
    'restore',
    'enter-full-screen',
    'leave-full-screen',
  ];
  for (const eventName of events) window.on(eventName, () => emitted.push(eventName));
  const steps: [() => void, string[]][] = [
    [() => window.show(), ['show']],
    [() => window.show(), []],
    [() => window.maximize(), ['maximize']],
    [() => window.minimize(), ['minimize']],
    [() => window.restore(), ['restore']],
    [() => window.unmaximize(), ['unmaximize']],
    [() => window.setFullScreen(true), ['enter-full-screen']],
    [() => window.maximize(), []],
    [() => window.setFullScreen(false), ['leave-full-screen']],
    [() => window.maximize(), ['maximize']],
    [() => window.setFullScreen(true), ['unmaximize', 'enter-full-screen']],
    [() => window.setFullScreen(false), ['leave-full-screen', 'maximize']],
    [() => window.restore(), ['unmaximize']],
    [() => window.hide(), ['hide']],
  ];
  for (const [step, events] of steps) {
    step();
    await new Promise(resolve => setTimeout(resolve, 400));
    expect(emitted.splice(0)).toEqual(events);
  }
  expect([window.isVisible(), window.isMaximized(), window.isFullScreen()]).toEqual([false, false, false]);
  await expect.poll(createSizeReader(window)).toEqual([500, 300]);
  window.destroy();
});

test('closing a window waits until its pages have saved, and can be refused', async () => {
  const window = await open({});
  const order: string[] = [];
  const stopRefusing = window.on('close', event => event.prevent());
  const whenClosing = new Promise<void>(resolve => window.once('close', () => resolve()));
  await closeByUser(window);
  await whenClosing;
  expect(window.isDestroyed).toBe(false);
  expect(await window.page.executeJavaScript('1')).toBe(1);
  stopRefusing();
  await waitAfterRefusal();

  window.on('close', event => {
    order.push('close');
    event.waitFor(
      window.page
        .executeJavaScript('new Promise(done => setTimeout(done, 300))')
        .then(() => order.push('saved')),
    );
  });
  const whenClosed = new Promise<void>(resolve => window.once('closed', () => resolve()));
  await closeByUser(window);
  await whenClosed;
  expect(order).toEqual(['close', 'saved']);
  expect(real.shell.windows.byId(window.id)).toBeNull();
});

test('a page that never finishes saving delays the end of its window by only a second', async () => {
  const window = await open({});
  window.on('close', event => event.waitFor(new Promise(() => {})));
  const startTime = Date.now();
  const whenClosed = new Promise<void>(resolve => window.once('closed', () => resolve()));
  window.close();
  await whenClosed;
  expect(Date.now() - startTime).toBeGreaterThan(900);
  expect(Date.now() - startTime).toBeLessThan(3000);
});

test("a page's beforeunload handler blocks neither the next page nor the window's close event", async () => {
  const stayingHtml = '<script>onbeforeunload = event => event.preventDefault()</script>';
  const window = await open({}, stayingHtml);
  // The engine asks a page whether it may be left only if the user has touched the page.
  const touch = (code = '1') => window.page.executeJavaScript(code, true);
  await touch();
  await window.page.loadURL(real.servePage(`${stayingHtml}<title>second</title>`, 'localhost'));
  expect(window.page.title).toBe('second');
  await touch(`location.href = '${real.servePage(`${stayingHtml}<title>third</title>`)}'; 1`);
  await expect.poll(() => window.page.title).toBe('third');
  await touch();

  await new Promise(resolve => setTimeout(resolve, 1100));
  const whenClosing = new Promise<void>(resolve => window.once('close', event => resolve(event.prevent())));
  await closeByUser(window);
  await whenClosing;
  expect(window.isDestroyed).toBe(false);
  await waitAfterRefusal();
  window.destroy();
});

test('full screen ends when the page that asked for it is replaced', async () => {
  const window = await open({ width: 500, height: 300 });
  const emitted: string[] = [];
  for (const eventName of ['enter-html-full-screen', 'leave-html-full-screen'] as const) {
    window.on(eventName, () => emitted.push(eventName));
  }
  await window.page.executeJavaScript('document.body.requestFullscreen()', true);
  await expect.poll(() => emitted).toEqual(['enter-html-full-screen']);
  await window.page.loadURL(real.servePage('next'));
  expect(emitted).toEqual(['enter-html-full-screen', 'leave-html-full-screen']);
  await expect.poll(createSizeReader(window)).toEqual([500, 300]);
  window.destroy();
});

test('alert, confirm and prompt return at once where nobody can see them', async () => {
  const window = await open({ width: 500, height: 300 });
  expect(await window.page.executeJavaScript(`[alert('a'), confirm('b'), prompt('c')]`)).toEqual([
    null,
    false,
    null,
  ]);
  window.destroy();
});

test('after the last window has gone another one can be opened', async () => {
  for (const window of real.shell.windows.all()) window.destroy();
  const window = await open({ width: 320, height: 240, title: 'next' }, '<title>again</title>');
  expect(await window.page.executeJavaScript('document.title')).toBe('again');
  await expect.poll(createSizeReader(window)).toEqual([320, 240]);
  window.destroy();
});

test('a window that opens while all windows close is closed too', async () => {
  const window = await open({});
  window.once('closed', () => void real.shell.windows.create());
  expect(await real.shell.windows.closeAll()).toBe(true);
});

const hasIPv6 = Object.values(networkInterfaces()).some(all => all?.some(({ address }) => address === '::1'));
test.skipIf(!hasIPv6)("another user's program at the same port can't fill the windows", async () => {
  const onRequest = vi.fn();
  const program = createServer(onRequest).listen(Number(new URL(real.engine.hostAddress).port), '::1');
  await once(program, 'listening');
  // One of them may use a connection that is still open.
  const windows = [1, 2, 3].map(() => real.shell.windows.create());
  const whenLoaded = Promise.all(windows.map(window => window.page.loadURL(real.servePage('new'))));
  await Promise.race([whenLoaded, once(program, 'request')]);
  expect(onRequest).not.toHaveBeenCalled();
  program.close();
  for (const window of windows) window.destroy();
});

test("a new tab of the browser is closed, because pages aren't protected from each other there", async () => {
  const { browser } = real.engine;
  const { targetId } = await browser.send('Target.createTarget', { url: 'chrome://newtab/' });
  const readState = () => browser.send('Target.getTargetInfo', { targetId }).catch(() => 'gone');
  await expect.poll(readState).toBe('gone');
});

test('keys reach the page of a new window without a click', async () => {
  const findFocused = () =>
    window.page.executeJavaScript('document.hasFocus() && document.activeElement.tagName');
  const window = await open({ width: 400, height: 300 }, '<input autofocus>');
  // The engine drops what is typed before the page's first paint, and only then gives the field the focus.
  await hover(window.page, { x: 1, y: 1 });
  await expect.poll(findFocused).toBe('INPUT');
  await typeText(window.page, 'at once');
  expect(await window.page.executeJavaScript(`document.querySelector('input').value`)).toBe('at once');
  expect(window.page.isFocused()).toBe(true);
  // A page of another site lives in another process.
  await window.page.loadURL(real.servePage('no field', 'localhost'));
  await expect.poll(findFocused).toBe('BODY');
  window.destroy();
});

test('dragging a drag region moves the window, except from its no-drag parts', async () => {
  const barHtml =
    '<div style="height: 50px; -webkit-app-region: drag"><button style="-webkit-app-region: no-drag">b</button></div>';
  const window = await open(
    { width: 400, height: 300, x: 100, y: 100 },
    `<body style="margin: 0">${barHtml}`,
  );
  // On a busy computer the window appears in another place first.
  await expect.poll(() => window.page.executeJavaScript('screenX')).toBe(100);
  const createPath = (x: number) => [0, 10, 20, 30].map(step => ({ x: x + step, y: 10 + step }));
  await drag(window.page, createPath(5));
  expect(window.getBounds()).toMatchObject({ x: 100, y: 100 });
  await drag(window.page, createPath(200));
  await expect.poll(() => window.getBounds().x).toBeGreaterThan(100);
  window.destroy();
});

test('a window can also be dragged by a link in its drag region, and the link is not followed', async () => {
  const window = await open(
    { width: 400, height: 300, x: 100, y: 100 },
    '<body style="-webkit-app-region: drag; margin: 0; font-size: 90px"><a href="#link">Velmora</a>',
  );
  const { page } = window;
  await expect.poll(() => page.executeJavaScript('screenX')).toBe(100);
  await page.executeJavaScript(`void addEventListener('pointercancel', () => (location.hash = 'cancelled'))`);
  const path = [0, 10, 20, 30, 40].map(step => ({ x: 100 + step, y: 60 }));
  await drag(page, path);
  expect(await page.executeJavaScript('location.hash')).toBe('');
  await click(page, path[0]!);
  expect(await page.executeJavaScript('location.hash')).toBe('#link');
  window.destroy();
});

test('a window follows the finger that drags it', async () => {
  const window = await open({ width: 400, height: 300 }, '<body style="-webkit-app-region: drag">');
  const { y } = window.getBounds();
  // Stays below the starting point, so that the window keeps following. The engine drops touch moves without a change.
  const laterPoints = Array.from({ length: 30 }, (_, step) => ({ x: 200, y: 120 + (step % 2) }));
  await swipe(window.page, [{ x: 200, y: 100 }, ...laterPoints]);
  await expect.poll(() => window.getBounds().y).toBeGreaterThan(y + 60);
  window.destroy();
});

test('a second finger on the title does not throw the window aside', async () => {
  const window = await open(
    { width: 400, height: 300, x: 100, y: 100 },
    '<body style="-webkit-app-region: drag">',
  );
  await expect.poll(() => window.page.executeJavaScript('screenX')).toBe(100);
  // Waits for the page's first paint: the engine drops earlier touches.
  await hover(window.page, { x: 50, y: 100 });
  const { host } = await (window.page as ShellPage).whenSeated();
  const touch = (
    type: 'touchStart' | 'touchMove' | 'touchEnd',
    ...touchPoints: Protocol.Input.TouchPoint[]
  ) => host.session.send('Input.dispatchTouchEvent', { type, touchPoints });
  const firstFinger = { id: 1, x: 50, y: 100 };
  await touch('touchStart', firstFinger);
  await touch('touchStart', firstFinger, { id: 2, x: 350, y: 100 });
  const places: number[] = [];
  window.on('move', () => places.push(window.getBounds().x));
  for (const step of [20, 40, 60])
    await touch('touchMove', { ...firstFinger, x: 50 + step }, { id: 2, x: 350 + step, y: 100 });
  await touch('touchEnd');
  await expect.poll(() => places.length).toBeGreaterThan(0);
  expect(Math.min(...places)).toBeGreaterThan(0);
  window.destroy();
});

test('a swipe leads no frame back to its last page', async () => {
  const window = await open(
    { width: 1200, height: 300 },
    '<iframe></iframe><script>slides = 0; onmessage = () => slides++</script>',
  );
  const countSlides = () => window.page.executeJavaScript('slides');
  // The browser doesn't go back to a page without a click since.
  await click(window.page, { x: 600, y: 250 });
  for (const slide of [1, 2, 3]) {
    const address = real.servePage(`<script>parent.postMessage(${slide}, '*')</script>`);
    await window.page.executeJavaScript(`document.querySelector('iframe').src = '${address}'`);
    await expect.poll(countSlides).toBe(slide);
  }
  await swipe(
    window.page,
    Array.from({ length: 40 }, (_, step) => ({ x: 20 + step * 25, y: 250 })),
  );
  await new Promise(resolve => setTimeout(resolve, 500));
  expect(await countSlides()).toBe(3);
  window.destroy();
});
