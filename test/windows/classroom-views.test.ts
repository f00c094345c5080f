/** Views of a classroom window and courseware in them, in a real browser. */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Peer, Service } from '../../service/server';
import type { HostWindowAdaptor } from '../../src/containers';
import type { ShellPage } from '../../src/shell/pages/page';
import type { Page, Window } from '../../src/shell/types';
import { prepareShell } from '../support/client-shell';
import { type Color, colorAt } from '../support/pixels';

const COURSEWARE = fileURLToPath(new URL('../../service/peers/courseware', import.meta.url));

/** "/red" is a red page, and so with other colours. "/glass" is blue in its upper half, and transparent below. */
const COLORS: Peer = {
  name: 'colors',
  routes: [
    {
      path: /^\/(\w+)$/,
      answer: (_, match) => ({
        headers: { 'content-type': 'text/html' },
        body:
          match![1] === 'glass'
            ? '<!doctype html><style>body{margin:0}div{height:50vh;background:#00f}</style><div></div>'
            : `<!doctype html><style>body{background:${match![1]}}</style>`,
      }),
    },
  ],
};

/** The host object of in-class pages, as far as these need it. */
const BRIDGE = `const port = globalThis.__velmoraPort;
globalThis.EV2Client = {};
globalThis.hookFinished = report => port.send('hookFinished', report);`;

const RED: Color = [255, 0, 0];
const GREEN: Color = [0, 128, 0];
const BLUE: Color = [0, 0, 255];
const YELLOW: Color = [255, 255, 0];
const WHOLE_WINDOW = { x: 0, y: 0, width: 400, height: 300 };

let service: Service;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let viewModule: typeof import('../../src/windows/room/browser-view-manager');
let modal: typeof import('../../src/windows/overlays/dialog').modal;
let containers: typeof import('../../src/containers');
let window: Window;
let viewManager: InstanceType<typeof viewModule.BrowserViewManager>;

beforeAll(async () => {
  service = await new Service([COLORS]).start();
  shell = await prepareShell({
    serviceUrl: service.origin,
    files: {
      'bridge-scripts/bv.js': BRIDGE,
      'bridge-scripts/client-ui.js': '',
      'static/clientUI/ui_dialog_default.html':
        '<!doctype html><script>runDialog = () => { document.body.style.background = "blue"; }</script>',
    },
  });
  viewModule = await import('../../src/windows/room/browser-view-manager');
  ({ modal } = await import('../../src/windows/overlays/dialog'));
  containers = await import('../../src/containers');
  const { studentAppConfig } = await import('../../src/config');
  const { protocolManager } = await import('../../src/network');
  studentAppConfig._bootstrap();
  await protocolManager._bootstrap();
  await shell.application.start();
  protocolManager._whenAppReady();
});
afterAll(async () => {
  await shell?.end();
  await service?.close();
});

beforeEach(async () => {
  window?.destroy();
  window = shell.windows.create({ width: 400, height: 300, minWidth: 100, minHeight: 100, frame: false });
  await window.page.loadURL(`${service.origin}/yellow`);
  viewManager = new viewModule.BrowserViewManager(window);
});

async function open(name: string, path = name, origin = service.origin): Promise<Page> {
  viewManager.createBrowserView({ name, url: `${origin}/${path}`, bounding: WHOLE_WINDOW });
  const page = viewManager.getBrowserViewPageContents({ name })!;
  await new Promise<void>(resolve => page.once('did-finish-load', resolve));
  return page;
}

/** What the student sees in the upper and in the lower half. */
async function readColors(): Promise<[Color, Color]> {
  const png = await (await window.capture()).toPNG();
  const { width, height } = window.getContentSize();
  const x = Math.round(Math.min(width, 400) / 2);
  return [colorAt(png, x, 40), colorAt(png, x, Math.min(height, 300) - 40)];
}
const waitForColors = (upper: Color, lower = upper) =>
  expect.poll(readColors, { timeout: 5000 }).toEqual([upper, lower]);

test('views are stacked, raised, lowered, hidden and ended by name', async () => {
  await open('red');
  await open('green');
  await open('glass');
  await waitForColors(BLUE, GREEN);
  await viewManager.setTopBrowserView('red');
  await waitForColors(RED);
  await viewManager.setBottomBrowserView('red');
  await waitForColors(BLUE, GREEN);
  viewManager.setBrowserViewStatus({ name: 'green', status: 'hide' });
  await waitForColors(BLUE, RED);
  await viewManager.destroyBrowserView({ name: 'red' });
  await waitForColors(BLUE, YELLOW);
  viewManager.setBrowserViewStatus({ name: 'green', status: 'show' });
  await waitForColors(GREEN);
  await viewManager.destroy();
  await waitForColors(YELLOW);
});

test('a dialog covers its whole window, even after the window has grown or views were opened and moved', async () => {
  const request = { page: window.page, window };
  const dialogId = await modal.create(request, { msg: 'Leave?' }, { browserViewManager: viewManager });
  window.setSize(800, 600);
  await open('red');
  const topView = window.views.at(-1)!;
  expect(topView.id).toBe(dialogId);
  await vi.waitFor(() => expect(topView.getBounds()).toEqual({ x: 0, y: 0, width: 800, height: 600 }));
  await open('green');
  await viewManager.setBottomBrowserView('green');
  viewManager.hideOneBrowserView({ name: 'red' });
  viewManager.showOneBrowserView({ name: 'red' });
  await waitForColors(BLUE);
});

test('courseware that hangs does not block other courseware, and each package keeps its localStorage', async () => {
  const { APP_USER_LOCAL_TEMP_PATH } = await import('../../src/config');
  await mkdir(APP_USER_LOCAL_TEMP_PATH, { recursive: true });
  const makePackage = async () => {
    const folder = await mkdtemp(join(APP_USER_LOCAL_TEMP_PATH, 'package-'));
    await writeFile(join(folder, 'index.html'), '<!doctype html><title>course</title>');
    return folder;
  };
  const [firstFolder, secondFolder] = [await makePackage(), await makePackage()];
  const openPackage = async (name: string, folder: string) => {
    viewManager.createBrowserView({
      name,
      url: join(folder, 'index.html'),
      sourceType: 81,
      bounding: WHOLE_WINDOW,
    });
    const page = viewManager.getBrowserViewPageContents({ name })!;
    await new Promise<void>(resolve => page.once('did-finish-load', resolve));
    return page;
  };
  const [firstPage, secondPage] = await Promise.all([
    openPackage('one', firstFolder),
    openPackage('two', secondFolder),
  ]);
  await firstPage.executeJavaScript(`localStorage.answer = 42`);
  await viewManager.destroyBrowserView({ name: 'one' });
  const reopenedPage = await openPackage('again', firstFolder);
  expect(await reopenedPage.executeJavaScript('localStorage.answer')).toBe('42');
  reopenedPage.executeJavaScript('for (;;);').catch(() => {});
  expect(await secondPage.executeJavaScript('[1 + 1, localStorage.answer]')).toEqual([2, null]);
});

test('a crashed view is reported by its name, and its neighbours go on', async () => {
  const { roomControllerEvent } = await import('../../src/base/events/event-bus');
  const crashedNames: unknown[] = [];
  roomControllerEvent.on('render-process-gone', (details: { name: string }) =>
    crashedNames.push(details.name),
  );
  const green = await open('green');
  const red = await open('red', 'red', service.origin.replace('127.0.0.1', 'localhost'));
  // The engine's own way to crash a page never answers.
  void (red as ShellPage).session?.send('Page.crash').catch(() => {});
  await expect.poll(() => crashedNames).toEqual(['red']);
  expect(await green.executeJavaScript('1 + 1')).toBe(2);
});

test('a hundred views that were opened and closed leave no pages, frames or memory behind', async () => {
  const pageCount = shell.windows.pages().length;
  // Views are frames beside the window's own page.
  const countFrames = () => window.page.executeJavaScript<number>('parent.length');
  const frameCountBefore = await countFrames();
  await openAndEnd(10);
  const memoryBefore = measureMemory();
  await openAndEnd(100);
  expect(shell.windows.pages()).toHaveLength(pageCount);
  expect(window.views).toEqual([]);
  expect(await countFrames()).toBe(frameCountBefore);
  expect(measureMemory() - memoryBefore).toBeLessThan(5_000_000);
});

function measureMemory(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed;
}

async function openAndEnd(count: number): Promise<void> {
  for (let number = 0; number < count; number++) {
    await open(`view${number}`, 'red');
    await viewManager.destroyBrowserView({ name: `view${number}` });
  }
}

test('courseware opens, updates and closes by signals, even if its page acknowledges each of them twice', async () => {
  const dispatcher = new containers.ContainerDispatcher();
  const register = new containers.ContainerRegister();
  dispatcher._bootstrap(register);
  const host: HostWindowAdaptor = {
    async load({ name, url, sourceType, urlSearch }) {
      viewManager.createBrowserView({ name, url, sourceType, urlSearch, bounding: WHOLE_WINDOW });
      return {
        page: viewManager.getBrowserViewPageContents({ name })!,
        remove: () => void viewManager.destroyBrowserView({ name }),
      };
    },
    checkAlive: name => viewManager.getBrowserViewByName(name) !== undefined,
    destroyBrowserView: name => viewManager.destroyBrowserView({ name }),
  };
  const course = {
    containerName: 'courseContainer',
    sourceType: 81,
    rootPath: COURSEWARE,
    location: WHOLE_WINDOW,
    hostWindow: host,
    urlSearch: { query: { twice: 1 } },
  };
  await register.registerContainerConfig([course]);
  await dispatcher._handleSignalDispatch([
    { sig_no: 24001, data: {} },
    { sig_no: '24002', data: { question: 1 } },
    { sig_no: 24005, data: { text: '再想一想' } },
  ]);
  const page = viewManager.getBrowserViewPageContents({ name: 'courseContainer' })!;
  const readText = () => page.executeJavaScript('document.body.innerText');
  await vi.waitFor(async () => expect(await readText()).toMatch(/3\/4.*再想一想/s));
  await dispatcher._handleSignalDispatch([{ sig_no: 24004 }]);
  expect(viewManager.getBrowserViews()).toEqual([]);
});
