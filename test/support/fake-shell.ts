/**
 * The shell's windows, views, pages and messages without a browser. They keep what they were asked for, note what
 * their pages were told, and raise an event when a test says so: `page.emit('did-finish-load')`.
 */

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type {
  LoadFileOptions,
  MessageListener,
  Page,
  PageEvents,
  PageOptions,
  Picture,
  Rectangle,
  RequestHandler,
  Size,
  Transferable,
  View,
  Window,
  WindowEvents,
  WindowOptions,
} from '../../src/shell/types';
import { Events } from '../../src/vocabulary/emitter';

let lastId = 0;

export class FakePage extends Events<PageEvents> implements Page {
  readonly id = ++lastId;
  window: Window | null = null;
  url = '';
  title = '';
  isLoading = false;
  isDestroyed = false;
  /** If false, the page's messages come from a frame inside it. */
  isMainFrame = true;
  zoomFactor = 1;
  userAgent: string;
  /** Scripts run in the page, files loaded and messages pushed to it, in order. */
  readonly scripts: string[] = [];
  readonly files: { path: string; options?: LoadFileOptions }[] = [];
  readonly sentMessages: [channel: string, ...args: Transferable[]][] = [];
  readonly styles = new Map<string, string>();
  /** Returns the result of a script that runs in the page. Throw to make the script fail. */
  answer: (script: string) => Transferable = () => undefined;
  /** Resolves when a load has finished. Reject to make the load fail. */
  whenLoaded: () => Promise<void> = async () => {};
  private hasFocus = false;
  private hasDevTools = false;

  constructor(
    readonly kind: 'window' | 'view',
    readonly options: PageOptions,
  ) {
    super();
    this.userAgent = options.userAgent ?? '';
  }

  loadURL(url: string): Promise<void> {
    this.url = url;
    return this.whenLoaded();
  }
  replaceURL(url: string): Promise<void> {
    return this.loadURL(url);
  }
  loadFile(path: string, options?: LoadFileOptions): Promise<void> {
    this.files.push({ path, options });
    this.url = `file://${path}`;
    return this.whenLoaded();
  }
  reload(): void {}
  stop(): void {}
  markAsHanging(): void {}
  canGoBack(): boolean {
    return false;
  }
  goBack(): void {}
  async executeJavaScript<T>(code: string): Promise<T> {
    this.scripts.push(code);
    return this.answer(code);
  }
  async insertCSS(css: string): Promise<string> {
    const key = `style-${this.styles.size + 1}`;
    this.styles.set(key, css);
    return key;
  }
  async removeInsertedCSS(key: string): Promise<void> {
    if (!this.styles.delete(key)) throw new Error(`no style ${key}`);
  }
  focus(): void {
    this.hasFocus = true;
  }
  isFocused(): boolean {
    return this.hasFocus;
  }
  async capture(_rectangle?: Rectangle): Promise<Picture> {
    const size = { width: 1, height: 1 };
    return { size, toPNG: async () => Buffer.from('png'), toJPEG: async () => Buffer.from('jpeg') };
  }
  send(channel: string, ...args: Transferable[]): void {
    this.sentMessages.push([channel, ...args]);
  }
  openDevTools(): void {
    this.hasDevTools = true;
  }
  closeDevTools(): void {
    this.hasDevTools = false;
  }
  isDevToolsOpen(): boolean {
    return this.hasDevTools;
  }
  async getOSProcessId(): Promise<number> {
    return 1000 + this.id;
  }
  end(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    this.emit('destroyed');
  }
}

export class FakeView implements View {
  readonly page: FakePage;
  window: FakeWindow | null = null;
  autoResize = {};
  private bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  private visible = true;

  constructor(options: PageOptions = {}) {
    this.page = new FakePage('view', options);
  }
  get id(): number {
    return this.page.id;
  }
  get isDestroyed(): boolean {
    return this.page.isDestroyed;
  }
  setBounds(bounds: Rectangle): void {
    this.bounds = { ...bounds };
  }
  getBounds(): Rectangle {
    return this.bounds;
  }
  setAutoResize(options: object): void {
    this.autoResize = options;
  }
  fillWindow(): void {}
  setVisible(visible: boolean): void {
    this.visible = visible;
  }
  isVisible(): boolean {
    return this.visible;
  }
  isClickThrough = false;
  setClickThrough(on: boolean): void {
    this.isClickThrough = on;
  }
  isOnTop = false;
  stayOnTop(): void {
    this.isOnTop = true;
  }
  setBackgroundColor(): void {}
  destroy(): void {
    this.window?.removeView(this);
    this.page.end();
  }
}

export class FakeWindow extends Events<WindowEvents> implements Window {
  readonly page: FakePage;
  isDestroyed = false;
  views: FakeView[] = [];
  private readonly state = {
    visible: false,
    focused: false,
    minimized: false,
    maximized: false,
    full: false,
  };
  private size: Size;
  private minimumSize: Size;

  constructor(readonly options: WindowOptions = {}) {
    super();
    const { width = 800, height = 600, minWidth = 0, minHeight = 0, show = true } = options;
    this.page = new FakePage('window', options);
    this.page.window = this;
    this.size = { width, height };
    this.minimumSize = { width: minWidth, height: minHeight };
    this.state.visible = show;
  }
  get id(): number {
    return this.page.id;
  }
  show(): void {
    this.state.visible = true;
    this.emit('show');
  }
  async whenShown(): Promise<void> {}
  hide(): void {
    this.state.visible = false;
    this.emit('hide');
  }
  isVisible(): boolean {
    return this.state.visible;
  }
  focus(): void {
    this.state.focused = true;
    this.emit('focus');
  }
  isFocused(): boolean {
    return this.state.focused;
  }
  close(): void {
    if (this.canClose('close')) this.destroy();
  }
  /** Closes the window as the cross of its frame does. */
  closeForUser(): void {
    if (this.canClose('close-wanted')) this.close();
  }
  private canClose(eventName: 'close' | 'close-wanted'): boolean {
    let isPrevented = false;
    const prevent = () => {
      isPrevented = true;
    };
    this.emit(eventName, { prevent, waitFor: () => {} });
    return !isPrevented;
  }
  destroy(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    for (const view of [...this.views]) view.destroy();
    this.page.end();
    this.emit('closed');
  }
  minimize(): void {
    this.state.minimized = true;
  }
  isMinimized(): boolean {
    return this.state.minimized;
  }
  maximize(): void {
    this.state.maximized = true;
  }
  unmaximize(): void {
    this.state.maximized = false;
  }
  isMaximized(): boolean {
    return this.state.maximized;
  }
  restore(): void {
    this.state.minimized = false;
    this.emit('restore');
  }
  setFullScreen(on: boolean): void {
    this.state.full = on;
  }
  isFullScreen(): boolean {
    return this.state.full;
  }
  center(): void {}
  setBounds({ width = this.size.width, height = this.size.height }: Partial<Rectangle>): void {
    this.setSize(width, height);
  }
  getBounds(): Rectangle {
    return { x: 0, y: 0, ...this.size };
  }
  setSize(width: number, height: number): void {
    this.size = {
      width: Math.max(width, this.minimumSize.width),
      height: Math.max(height, this.minimumSize.height),
    };
    this.emit('resize');
  }
  getSize(): Size {
    return this.size;
  }
  getContentSize(): Size {
    return this.size;
  }
  getContentBounds(): Rectangle {
    return this.getBounds();
  }
  setMinimumSize(width: number, height: number): void {
    this.minimumSize = { width, height };
  }
  setMaximumSize(): void {}
  setTitle(): void {}
  setBackgroundColor(): void {}
  keepPicture(_whenShowable: () => Promise<unknown>): void {}
  setResizable(): void {}
  setMovable(): void {}
  setSkipTaskbar(): void {}
  getNativeHandle(): Uint8Array {
    return new Uint8Array(4);
  }
  addView(view: View): void {
    const added = view as FakeView;
    const views = [...this.views.filter(child => child !== added), added];
    this.views = [...views.filter(child => !child.isOnTop), ...views.filter(child => child.isOnTop)];
    added.window = this;
    added.page.window = this;
  }
  raiseView(view: View): void {
    if (!this.views.includes(view as FakeView)) throw new Error(`view ${view.id} is not in this window`);
    this.addView(view);
  }
  removeView(view: View): void {
    const removed = view as FakeView;
    this.views = this.views.filter(child => child !== removed);
    removed.window = null;
    removed.page.window = null;
    if (removed.page.isFocused()) this.page.focus();
  }
  capture(): Promise<Picture> {
    return this.page.capture();
  }
}

/** Everything that was made since the last `resetFakeShell`. */
export const created = {
  windows: [] as FakeWindow[],
  views: [] as FakeView[],
  quits: 0,
  /** Called with each new view before `createView` returns it. */
  prepareView: (_view: FakeView): void => {},
};

const listeners = new Map<string, MessageListener[]>();
const handlers = new Map<string, RequestHandler>();
const syncHandlers = new Map<string, RequestHandler>();

const createMessage = (page: FakePage) => ({
  page,
  window: page.window,
  frame: { isMainFrame: page.isMainFrame, url: page.url },
  reply: (channel: string, ...args: Transferable[]) => page.send(channel, ...args),
});

/** A one-way message from a page. */
export function sendFromPage(page: FakePage, channel: string, ...args: Transferable[]): void {
  for (const listener of listeners.get(channel) ?? []) listener(createMessage(page), ...args);
}

/** A page's request and its answer. */
export async function requestFromPage(page: FakePage, channel: string, ...args: Transferable[]) {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`nobody answers "${channel}"`);
  return handler(createMessage(page), ...args);
}

/** Like `requestFromPage`, for a request that blocks the page until it is answered. */
export function requestSyncFromPage(page: FakePage, channel: string, ...args: Transferable[]) {
  const handler = syncHandlers.get(channel);
  if (!handler) throw new Error(`nobody answers ${channel} at once`);
  return handler(createMessage(page), ...args);
}

export function resetFakeShell(): void {
  Object.assign(created, { windows: [], views: [], quits: 0, prepareView: () => {} });
  listeners.clear();
  handlers.clear();
  syncHandlers.clear();
}

const listOpenWindows = () => created.windows.filter(window => !window.isDestroyed);

/** Contains the folders of `getPath`. Each test file has its own; `own-settings.ts` deletes it after the run. */
let rootFolder: string | undefined;

/**
 * Takes the place of `src/shell` in all unit tests that don't call `vi.unmock`. What is missing here is missing on purpose:
 * add what a test needs.
 */
export const fakeShell = {
  application: {
    argv: [] as string[],
    versions: { shell: '0', chromium: '100.0.0.0', node: '20' },
    setName: () => {},
    getPath(name: string) {
      rootFolder ??= mkdtempSync(join(process.env.XDG_CONFIG_HOME ?? tmpdir(), 'shell-'));
      return join(rootFolder, name);
    },
    setMenu: () => {},
    get isQuitting() {
      return false;
    },
    quit: () => {
      created.quits++;
    },
  },
  windows: {
    create(options?: WindowOptions) {
      const window = new FakeWindow(options);
      created.windows.push(window);
      return window;
    },
    createView(options?: PageOptions) {
      const view = new FakeView(options);
      created.views.push(view);
      created.prepareView(view);
      return view;
    },
    all: listOpenWindows,
    byId: (id: number) => listOpenWindows().find(window => window.id === id) ?? null,
    focused: () => listOpenWindows().find(window => window.isFocused()) ?? null,
  },
  messages: {
    on(channel: string, listener: MessageListener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return () => {
        listeners.set(
          channel,
          (listeners.get(channel) ?? []).filter(registered => registered !== listener),
        );
      };
    },
    handle(channel: string, handler: RequestHandler) {
      if (handlers.has(channel)) throw new Error(`${channel} has a handler already`);
      handlers.set(channel, handler);
      return () => handlers.delete(channel);
    },
    handleSync(channel: string, handler: RequestHandler) {
      syncHandlers.set(channel, handler);
      return () => syncHandlers.delete(channel);
    },
  },
  network: { allowFiles: () => {} },
  desktop: {},
  power: {},
  registry: {},
};
