/**
 * Brings the client at once into situations that a student reaches only later, or by accident: a classroom window with
 * views over it, courseware in the home window, the pages for what goes wrong.
 */
import { dirname } from 'node:path';
import { collectGarbage } from '../src/base/tools/garbage';
import { v2ActionManager } from '../src/bridge/main/room/room-channels';
import {
  type ClassSignal,
  type ContainerConfig,
  ContainerDispatcher,
  ContainerRegister,
  type HostWindowAdaptor,
} from '../src/containers';
import { Downloader } from '../src/downloads/downloader';
import { unpackPackage } from '../src/downloads/package-store';
import { BVInitBounds } from '../src/home/views/before-class-view';
import { beforeClassBvManager } from '../src/home/views/before-class-view-manager';
import { windowAdapter } from '../src/home/window-adapter';
import { network, windows } from '../src/shell';
import type { ShellPage } from '../src/shell/pages/page';
import type { Window } from '../src/shell/types';
import type { DialogOptions, ToastOptions } from '../src/vocabulary/contracts/overlays';
import type { BrowserViewInfo, ViewIdentifier } from '../src/vocabulary/contracts/second-generation';
import { bridgeScript } from '../src/windows/bridge-scripts';
import { loadLocalPage } from '../src/windows/loadable-address';
import { modal } from '../src/windows/overlays/dialog';
import { toast } from '../src/windows/overlays/toast';
import type { BrowserViewOptions } from '../src/windows/room/browser-view-create';
import { BrowserViewManager } from '../src/windows/room/browser-view-manager';

interface Room {
  currentWindow: Window;
  browserViewManager: BrowserViewManager;
}

let room: Room | undefined;

function getRoom(): Room {
  if (!room) throw new Error('no classroom is open');
  return room;
}

function getHomeWindow(): Window {
  const window = windowAdapter.beforeClassMainWindow();
  if (!window) throw new Error('there is no home window');
  return window;
}

export const scenes = {
  /** Opens a classroom window in place of the home window, and returns its id. */
  async openRoom(pagePath: string, query: Record<string, string>): Promise<number> {
    const window = windows.create({ width: 1070, height: 680, frame: false });
    room = { currentWindow: window, browserViewManager: new BrowserViewManager(window) };
    v2ActionManager._bootstrap();
    // Without this the page couldn't be read, because it lies outside the client's folders.
    network.allowFiles(dirname(pagePath));
    await loadLocalPage(window.page, pagePath, { query });
    getHomeWindow().hide();
    return window.id;
  },

  async closeRoom(): Promise<void> {
    const { currentWindow, browserViewManager } = getRoom();
    room = undefined;
    v2ActionManager._destroy();
    getHomeWindow().show();
    await browserViewManager.destroy();
    currentWindow.destroy();
  },

  async createView(options: BrowserViewOptions): Promise<BrowserViewInfo> {
    const view = getRoom().browserViewManager.createBrowserView(options);
    if ('errMsg' in view) throw view.errMsg;
    const page = windows.pageById(view.id);
    if (page?.isLoading) await new Promise<void>(resolve => page.once('did-finish-load', resolve));
    return view;
  },

  raiseView: (viewName: string) => getRoom().browserViewManager.setTopBrowserView(viewName),
  lowerView: (viewName: string) => getRoom().browserViewManager.setBottomBrowserView(viewName),
  hideView: (view: ViewIdentifier) => getRoom().browserViewManager.hideOneBrowserView(view),
  destroyView: (view: ViewIdentifier) => getRoom().browserViewManager.destroyBrowserView(view),

  dialog: (options: DialogOptions) => modal.create(createRequester(), options, getRoom()),
  closeDialog: (id: number) => modal.destroy(createRequester(), id),
  toast: (options: ToastOptions) => toast.create(createRequester(), options, getRoom()),

  /** Opens a page in the home window, in place of the home page. */
  showPage: (address: string) => getHomeWindow().page.loadURL(address),

  /** Registers a courseware package, whose container opens over the home page at its first signal. */
  async registerCourse(course: Pick<ContainerConfig, 'containerName' | 'sourceType' | 'rootPath'>) {
    const location = { x: 0, y: 0, width: 0, height: 0 };
    await containerRegister.registerContainerConfig([{ ...course, location, hostWindow: homePageAdaptor }]);
    containerDispatcher._bootstrap(containerRegister);
  },

  signal: (signals: ClassSignal[]) => containerDispatcher._handleSignalDispatch(signals),

  /** Collects garbage in the main process and in all pages: the memory that is left is in use. */
  async collectGarbage(): Promise<void> {
    collectGarbage();
    const pages = windows.all().flatMap(({ page, views }) => [page, ...views.map(view => view.page)]);
    await Promise.all(pages.map(page => (page as ShellPage).session?.send('HeapProfiler.collectGarbage')));
  },

  /** Downloads a package in the same way as the courseware of a class. */
  async download(url: string, folder: string, digest: string): Promise<void> {
    await new Downloader(url, folder, { fileName: 'download.zip', override: true, digest }).start();
  },
  unpack: (zipPath: string, folder: string) => unpackPackage(zipPath, folder),
};

export type Scenes = typeof scenes;

function createRequester() {
  const { currentWindow: window } = getRoom();
  return { page: window.page, window };
}

const containerRegister = new ContainerRegister();
const containerDispatcher = new ContainerDispatcher();

const homePageAdaptor: HostWindowAdaptor = {
  async load({ name, url, urlSearch }) {
    const { width, height } = getHomeWindow().getContentSize();
    const bounds = { ...BVInitBounds, width, height: height - BVInitBounds.y };
    const view = await beforeClassBvManager.createBrowserView(
      { bridge: bridgeScript('containerTestMain') },
      { type: 'CODE_BV', alias: name, bounds },
    );
    if (!view) throw new Error(`there is no view for ${name}`);
    await view.loadURL(url, { query: urlSearch?.query as Record<string, string> });
    return { page: view.page, remove: () => void beforeClassBvManager.destroyBrowserView(view.id) };
  },
  checkAlive: name => beforeClassBvManager.getAllBVs().some(view => view.name === name),
  async destroyBrowserView(name) {
    for (const view of beforeClassBvManager.getAllBVs()) {
      if (view.name === name) await beforeClassBvManager.destroyBrowserView(view.id);
    }
  },
};
