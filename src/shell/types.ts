/**
 * What the rest of the client sees of the desktop shell. Nothing here names the browser engine or its protocol:
 * how a window, a view or a request is made of them is known inside this folder only.
 *
 * Calls that return `void` take effect in the order they were made, and the state that was asked for is readable at
 * once. Calls that return a promise reject with a `ShellError` whose `kind` says why.
 */
import type { ChildProcess } from 'node:child_process';
import type { SoundDeviceKind } from '../vocabulary/contracts/media';
import type { Events, Unsubscribe } from '../vocabulary/emitter';

export type { Unsubscribe };

export interface Point {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}
export interface Rectangle extends Point, Size {}

/**
 * A value that crosses a process border. It is copied as by structured clone, so `undefined`, dates, binary data and
 * nested values arrive as they were.
 */
// biome-ignore lint/suspicious/noExplicitAny: what a page sends is checked by whoever receives it
export type Transferable = any;

// ---------------------------------------------------------------------------------------------------------------
// Application

export type FolderName =
  'home' | 'appData' | 'userData' | 'desktop' | 'documents' | 'downloads' | 'temp' | 'exe' | 'resources';

export interface QuitEvent {
  /** The client stays open. */
  prevent(): void;
  /** Quitting goes on when this is settled, or after the time limit (2 s). */
  waitFor(work: Promise<unknown>): void;
}

export interface ProcessGoneDetails {
  reason: 'crashed' | 'killed' | 'oom' | 'clean-exit' | 'abnormal-exit';
  /** "Browser" for the engine as a whole, or the kind of a helper process that shows no page, such as "gpu-process". */
  type?: string;
  exitCode?: number;
}

export type ApplicationEvents = {
  ready: [];
  'before-quit': [QuitEvent];
  'will-quit': [QuitEvent];
  quit: [exitCode: number];
  /**
   * The dock icon was clicked (macOS). Never emitted so far: the icon belongs to the engine, which doesn't report
   * clicks.
   */
  activate: [];
  /** Another start handed over its command line and ended. Not queued: without a listener it is dropped. */
  'second-instance': [argv: string[]];
  'page-process-gone': [Page, ProcessGoneDetails];
  'child-process-gone': [ProcessGoneDetails];
  /** The engine has already refused the certificate; `answer` can't change that. */
  'certificate-error': [Page | null, url: string, error: string, answer: (isTrusted: boolean) => void];
};

export interface ProcessMetric {
  pid: number;
  type: string;
  /** Per cent of one core since the last measurement. */
  cpu: number;
  workingSetKB: number;
  peakWorkingSetKB: number;
  privateMemoryKB: number;
}

export interface MenuItem {
  label?: string;
  role?: 'about' | 'copy' | 'paste' | 'cut' | 'undo' | 'redo' | 'selectAll' | 'quit';
  submenu?: MenuItem[];
  click?: () => void;
}

/** Programs that the client has started: the only ones that it ever ends. */
export interface StartedPrograms {
  /** Returns the program, so that a call of `spawn` can be wrapped in this one. */
  track<T extends ChildProcess>(program: T): T;
  readonly pids: readonly number[];
  endAll(keptPids?: readonly number[]): void;
}

export interface Application extends Events<ApplicationEvents> {
  readonly isPackaged: boolean;
  readonly isReady: boolean;
  /** From the call of `quit` on, unless a listener or a window keeps the client open. */
  readonly isQuitting: boolean;
  readonly argv: readonly string[];
  readonly execPath: string;
  /**
   * In and below this folder, the engine writes a ".dmp" file for each of its processes that crashes. It contains pieces of
   * the process's memory.
   */
  readonly crashFolder: string;
  /** Versions of the components; `chromium` is known before the engine starts, since it is part of the user agent. */
  readonly versions: { readonly shell: string; readonly chromium: string; readonly node: string };
  /** Names the user-data folder; call before anything asks for a path. */
  setName(name: string): void;
  getPath(folder: FolderName): string;
  /** Overrides a folder; meant for tests and developer starts. */
  setPath(folder: FolderName, path: string): void;

  /**
   * Whether this process holds the lock, decided at the first call. A process that doesn't get it hands its arguments
   * over to the holder.
   */
  requestSingleInstanceLock(): boolean;
  /** Engine switch, before `start`. A list-valued switch ("disable-features") is joined with the shell's own. */
  appendSwitch(name: string, value?: string): void;
  /** Starts the engine once `preparation` has resolved, then announces `ready`. */
  start(preparation?: Promise<unknown>): Promise<void>;

  /** before-quit, windows close, will-quit, quit. */
  quit(): void;
  /** Ends at once, without quit events. No browser stays behind. */
  exit(code?: number): void;
  /** Schedules a new start for when this process ends. */
  relaunch(options?: { args?: string[] }): void;

  /** Returns false when the system didn't accept the registration; the client works without it. */
  setAsDefaultProtocolClient(scheme: string): boolean;
  setAppUserModelId(id: string): void;
  /** Has no effect yet: on macOS the engine shows a menu bar of its own, elsewhere there is none. */
  setMenu(menu: MenuItem[] | null): void;
  metrics(): Promise<ProcessMetric[]>;
  isOnline(): boolean;
  readonly children: StartedPrograms;
  /** Holds the engine's "Default/Cache" and "Default/Code Cache". */
  readonly cacheFolder: string;
}

// ---------------------------------------------------------------------------------------------------------------
// Pages

/** A script that has run to its end before the page's own first script starts, on every load. */
export interface BridgeScript {
  /** Names the script in messages and errors. */
  name: string;
  /** Bundled text; it reaches the shell through `src/shell/page.ts`. */
  source: string;
  /** Called for every load. The script finds the result in its port. */
  getStartValues?: () => Record<string, Transferable>;
  /** Also in frames nested in the page. */
  runsInNestedFrames?: boolean;
}

export interface PageOptions {
  bridge?: BridgeScript;
  userAgent?: string;
  /** What lies below shows through where the page paints nothing. */
  transparent?: boolean;
}

export interface LoadFileOptions {
  query?: Record<string, string>;
  search?: string;
  hash?: string;
}

export interface LoadFailure {
  /** The engine's error number, -3 for an aborted load. */
  code: number;
  /** "ERR_NAME_NOT_RESOLVED" ... */
  description: string;
  url: string;
  isMainFrame: boolean;
}

export interface ConsoleLine {
  level: 'debug' | 'info' | 'warning' | 'error';
  text: string;
  source: string;
  line: number;
}

export type PageEvents = {
  'did-start-loading': [];
  'did-stop-loading': [];
  /** The main frame shows a new document. */
  'did-navigate': [url: string];
  'dom-ready': [];
  'did-finish-load': [];
  'did-fail-load': [LoadFailure];
  'console-message': [ConsoleLine];
  'bridge-error': [script: string, error: string];
  'process-gone': [ProcessGoneDetails];
  unresponsive: [];
  responsive: [];
  'enter-html-full-screen': [];
  'leave-html-full-screen': [];
  focus: [];
  blur: [];
  /** The page is gone for good; its id is never used again. */
  destroyed: [];
};

export interface Picture {
  readonly size: Size;
  toPNG(): Promise<Uint8Array>;
  /** Quality 0 to 100. */
  toJPEG(quality: number): Promise<Uint8Array>;
}

export interface Page extends Events<PageEvents> {
  /** Rising whole number from 1, one space for all pages; a window's id is the id of its own page. */
  readonly id: number;
  readonly kind: 'window' | 'view';
  /** The window that shows the page; null for a view that is in no window. */
  readonly window: Window | null;
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly isDestroyed: boolean;
  userAgent: string;

  /** Resolves after the load; rejects with kind "load-failed" and the failure, also when a redirect aborts it. */
  loadURL(url: string): Promise<void>;
  /** Loads the address in place of the current history entry, so that going back skips the page that is shown now. */
  replaceURL(url: string): Promise<void>;
  loadFile(path: string, options?: LoadFileOptions): Promise<void>;
  reload(): void;
  stop(): void;
  /**
   * Marks a page that hangs and is about to be closed. Its process is ended as well, because the next page in that
   * process would hang too.
   */
  markAsHanging(): void;
  canGoBack(): boolean;
  goBack(): void;

  /**
   * Runs the code once the page has loaded, or three seconds after its DOM is ready if pictures are still missing.
   * Calls keep their order. A promise is awaited; rejects when the page throws.
   */
  executeJavaScript<T = Transferable>(code: string, userGesture?: boolean): Promise<T>;
  /** Resolves to a key for `removeInsertedCSS`. A navigation removes the style as well. */
  insertCSS(css: string): Promise<string>;
  removeInsertedCSS(key: string): Promise<void>;
  zoomFactor: number;
  focus(): void;
  isFocused(): boolean;
  /** Only this page, without the views above it; the whole visible page when no rectangle is given. */
  capture(rectangle?: Rectangle): Promise<Picture>;

  /**
   * Pushes a message to the page's bridge script. Dropped, with a log line, when the page is gone; pages that aren't
   * the client's own (`setOwnPages`) hear nothing.
   */
  send(channel: string, ...args: Transferable[]): void;

  openDevTools(): void;
  closeDevTools(): void;
  isDevToolsOpen(): boolean;
  /** 0 while it shows nothing. */
  getOSProcessId(): Promise<number>;
}

// ---------------------------------------------------------------------------------------------------------------
// Views and windows

export interface View {
  /** The id of its page. */
  readonly id: number;
  readonly page: Page;
  readonly isDestroyed: boolean;
  /** In content coordinates of the window. A view may lie partly outside or be empty; its timers go on. */
  setBounds(bounds: Rectangle): void;
  getBounds(): Rectangle;
  /**
   * Lets the view follow the size of its window: `width` and `height` change with it by the same number of pixels,
   * `horizontal` and `vertical` keep place and size in proportion.
   */
  setAutoResize(options: {
    width?: boolean;
    height?: boolean;
    horizontal?: boolean;
    vertical?: boolean;
  }): void;
  /** Makes the view cover its window at any size, even before the client has heard of a new size. */
  fillWindow(): void;
  /** Hidden views keep running. */
  setVisible(isVisible: boolean): void;
  isVisible(): boolean;
  /** Clicks reach what lies below. */
  setClickThrough(isClickThrough: boolean): void;
  /**
   * Keeps the view above all views without this setting, also when those are added or raised later. Call it before
   * `addView`.
   */
  stayOnTop(): void;
  setBackgroundColor(color: string): void;
  /** Takes it out of its window and ends its page. */
  destroy(): void;
}

export interface WindowOptions extends PageOptions {
  show?: boolean;
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  /** Path of a picture. */
  icon?: string;
  backgroundColor?: string;
  frame?: boolean;
  resizable?: boolean;
  movable?: boolean;
  fullscreen?: boolean;
  skipTaskbar?: boolean;
}

export interface CloseEvent {
  /** The window stays open. */
  prevent(): void;
  /** The window closes when this is settled, one second later at most. */
  waitFor(work: Promise<unknown>): void;
}

export type WindowEvents = {
  show: [];
  hide: [];
  focus: [];
  blur: [];
  resize: [];
  move: [];
  maximize: [];
  unmaximize: [];
  minimize: [];
  restore: [];
  'enter-full-screen': [];
  'leave-full-screen': [];
  'enter-html-full-screen': [];
  'leave-html-full-screen': [];
  /** Its user wants it closed, by the cross or by Alt+F4: it closes unless a listener prevents it. */
  'close-wanted': [CloseEvent];
  close: [CloseEvent];
  closed: [];
  unresponsive: [];
  responsive: [];
};

export interface Window extends Events<WindowEvents> {
  readonly id: number;
  readonly page: Page;
  readonly isDestroyed: boolean;

  /** The first time, the window appears with the first picture of its page, or after two seconds without one. */
  show(): void;
  /**
   * Settles when the system has carried out all calls so far; until then the window may still be out of sight. A
   * hidden window has its size by then, so that its page can be loaded for that size.
   */
  whenShown(): Promise<void>;
  hide(): void;
  isVisible(): boolean;
  focus(): void;
  isFocused(): boolean;
  /** Emits `close` first. */
  close(): void;
  /** Asks nobody; emits only `closed`. */
  destroy(): void;

  minimize(): void;
  isMinimized(): boolean;
  maximize(): void;
  unmaximize(): void;
  isMaximized(): boolean;
  restore(): void;
  setFullScreen(isFullScreen: boolean): void;
  isFullScreen(): boolean;

  center(): void;
  setBounds(bounds: Partial<Rectangle>): void;
  getBounds(): Rectangle;
  /** Clamped to the minimum and maximum size: 0 x 0 gives the minimum. */
  setSize(width: number, height: number): void;
  getSize(): Size;
  getContentSize(): Size;
  getContentBounds(): Rectangle;
  setMinimumSize(width: number, height: number): void;
  /** 0 x 0 lifts the limit. */
  setMaximumSize(width: number, height: number): void;

  setTitle(title: string): void;
  setBackgroundColor(color: string): void;
  /**
   * Keeps a page that is replaced in sight until the next one can be shown. `whenShowable` is called when the server has
   * answered with the next page, and its promise is awaited for four seconds at most.
   */
  keepPicture(whenShowable: () => Promise<unknown>): void;
  setResizable(isResizable: boolean): void;
  setMovable(isMovable: boolean): void;
  setSkipTaskbar(skipsTaskbar: boolean): void;
  /** Four bytes or more, machine byte order; zeros where the system gives no handle. */
  getNativeHandle(): Uint8Array;

  /** Puts the view on top. A view lives in one window at a time; adding it again raises it without a reload. */
  addView(view: View): void;
  /** Throws when the view is not in this window. */
  raiseView(view: View): void;
  /** The view's page lives on and can be added again. */
  removeView(view: View): void;
  /** Bottom first. */
  readonly views: readonly View[];
  /** What the student sees: the window's page and every view over it. */
  capture(): Promise<Picture>;
}

export interface Windows {
  /** Whether pages obey their own "Content-Security-Policy". To be set before the first page opens. */
  obeyPolicies: boolean;
  create(options?: WindowOptions): Window;
  createView(options?: PageOptions): View;
  /** Oldest first; destroyed ones are not in it. */
  all(): Window[];
  byId(id: number): Window | null;
  focused(): Window | null;
  pageById(id: number): Page | null;
  pages(): Page[];
}

// ---------------------------------------------------------------------------------------------------------------
// Messages from pages

export interface SenderFrame {
  isMainFrame: boolean;
  /** Address as the client knows it (own schemes, not their mapped form). */
  url: string;
}

export interface MessageEvent {
  readonly page: Page;
  readonly window: Window | null;
  readonly frame: SenderFrame;
  /**
   * Sends a message back to the page that has asked or, from a nested frame of another site, to the outermost frame
   * of that site. Dropped once that document has been left.
   */
  reply(channel: string, ...args: Transferable[]): void;
}

export type MessageListener = (event: MessageEvent, ...args: Transferable[]) => void;
export type RequestHandler = (
  event: MessageEvent,
  ...args: Transferable[]
) => Transferable | Promise<Transferable>;

export interface Messages {
  /** Many listeners a channel, in the order added. A page's messages keep their order over all channels. */
  on(channel: string, listener: MessageListener): Unsubscribe;
  once(channel: string, listener: MessageListener): Unsubscribe;
  /** One handler a channel: a second registration throws. Without one, the page's request rejects. */
  handle(channel: string, handler: RequestHandler): Unsubscribe;
  /** Blocks the page until the handler returns: only for the rare value that a page must have synchronously. */
  handleSync(
    channel: string,
    handler: (event: MessageEvent, ...args: Transferable[]) => Transferable,
  ): Unsubscribe;
}

// ---------------------------------------------------------------------------------------------------------------
// Network context, shared by pages and main process

export interface SchemePrivileges {
  standard?: boolean;
  secure?: boolean;
  bypassCSP?: boolean;
  corsEnabled?: boolean;
  supportFetchAPI?: boolean;
  allowServiceWorkers?: boolean;
  /** Its pages lie in folders of the disk, and each folder is an origin, as it is for local files. */
  folderOrigins?: boolean;
}

export interface SchemeStream {
  status?: number;
  headers: Record<string, string>;
  data: NodeJS.ReadableStream | Uint8Array | string;
}

export interface Schemes {
  /** Once, before `start`. */
  registerPrivileged(schemes: { scheme: string; privileges: SchemePrivileges }[]): void;
  /** The handler sees the address as pages write it; `null` is answered "not found". Ranges are served. */
  handleFile(scheme: string, handler: (url: string) => { path: string } | null): void;
  handleStream(scheme: string, handler: (url: string) => Promise<SchemeStream | null>): void;
  isHandled(scheme: string): boolean;
}

export type ResourceType =
  | 'mainFrame'
  | 'subFrame'
  | 'stylesheet'
  | 'script'
  | 'image'
  | 'font'
  | 'object'
  | 'xhr'
  | 'ping'
  | 'media'
  | 'webSocket'
  | 'other';

export interface RequestingFrame extends SenderFrame {
  /**
   * The addresses of all other pages that may be behind the request: those around the frame, the nearest first, and those
   * that have just left it or are about to be shown in it. If a stranger's page is about to be shown, `url` has its
   * address, and the page that is still shown is here.
   */
  otherUrls: readonly string[];
}

export interface RequestDetails {
  /** The same through all stages and redirects of one request. */
  readonly id: string;
  readonly url: string;
  readonly method: string;
  readonly resourceType: ResourceType;
  readonly referrer: string;
  /** The page that asks; the main process's own requests have none. */
  readonly page: Page | null;
  /** A worker that serves several pages counts as a frame without a page. */
  readonly frame: RequestingFrame | null;
  /**
   * The request comes from a worker, or from a page that has just left the frame. The engine doesn't report to which
   * address the connection of such a request goes.
   */
  readonly isOfWorkerOrLeftPage?: boolean;
  /**
   * The document comes here by a redirect. If it was a server's, and a hook redirects the document once more, the engine
   * no longer reports its cookies.
   */
  readonly isRedirected?: boolean;
  readonly timestamp: number;
}

export interface BeforeRequestAnswer {
  cancel?: boolean;
  /** Starts the request again with this address, method and body kept; it passes the hooks again. */
  redirectURL?: string;
  /** The request fails if its host resolves to this computer or to one in its private network. */
  refuseNearby?: boolean;
}
export interface BeforeHeadersAnswer {
  cancel?: boolean;
  requestHeaders?: Record<string, string>;
}
export interface HeadersReceivedAnswer {
  /** Cookie lines as they shall be stored. */
  setCookie?: string[];
}

/** One handler a stage: setting another replaces it, `null` removes it. A request waits for the answer. */
export interface RequestHooks {
  onBeforeRequest(
    handler: ((details: RequestDetails) => BeforeRequestAnswer | Promise<BeforeRequestAnswer>) | null,
  ): void;
  onBeforeSendHeaders(
    handler:
      | ((
          details: RequestDetails & { requestHeaders: Record<string, string> },
        ) => BeforeHeadersAnswer | Promise<BeforeHeadersAnswer>)
      | null,
  ): void;
  onHeadersReceived(
    handler:
      | ((
          details: RequestDetails & { status: number; responseHeaders: Record<string, string[]> },
        ) => HeadersReceivedAnswer | Promise<HeadersReceivedAnswer>)
      | null,
  ): void;
  onCompleted(
    handler: ((details: RequestDetails & { status: number; fromCache: boolean }) => void) | null,
  ): void;
  /** `error` reads "net::ERR_...". */
  onFailed(handler: ((details: RequestDetails & { error: string; fromCache: boolean }) => void) | null): void;
}

export interface Cookie {
  name: string;
  value: string;
  domain?: string;
  path?: string;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: 'no_restriction' | 'lax' | 'strict' | 'unspecified';
  /** Seconds since the epoch; a session cookie has none. */
  expirationDate?: number;
}

export interface Cookies {
  get(filter: { url?: string; name?: string; domain?: string; path?: string }): Promise<Cookie[]>;
  /** Rejects when the engine refuses it. */
  set(cookie: Cookie & { url: string }): Promise<void>;
  remove(url: string, name: string): Promise<void>;
  clear(): Promise<void>;
  flush(): Promise<void>;
}

export interface HttpRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array | FormData;
  /** Milliseconds for the whole request; none: no limit. */
  timeout?: number;
  signal?: AbortSignal;
  /** Whether the request sends and stores cookies. A function decides that for each address that redirects lead to. */
  cookies?: boolean | ((url: string) => boolean);
}

export interface HttpResponse {
  status: number;
  ok: boolean;
  /** Lower-case names. */
  headers: Record<string, string>;
  /** Where redirects have led. */
  url: string;
  body: ReadableStream<Uint8Array> | null;
  text(): Promise<string>;
  json(): Promise<Transferable>;
  bytes(): Promise<Uint8Array>;
}

/** Which pages belong to the client and its service. */
export interface OwnPages {
  includes(url: string): boolean;
  /** Whether an included page is courseware. Others have written it, so it can't lead or cover pages of the service. */
  isCourseware?(url: string): boolean;
  /** The service's domains. WebSockets to their hosts carry the student's cookies. */
  domains(): readonly string[];
  /** Pages in two folders of the disk share storage and process if this returns the same text for both folders. */
  storageOf?(folder: string): string;
}

export interface Network {
  readonly schemes: Schemes;
  readonly hooks: RequestHooks;
  readonly cookies: Cookies;
  /** Pages may load the files of this folder, or this one file, by `file://`. */
  allowFiles(path: string): void;
  /**
   * All other pages get neither camera, microphone nor clipboard, are sent no messages, and open no sockets to the
   * domains. Called before the start; until then every page counts as own.
   */
  setOwnPages(pages: OwnPages): void;
  /**
   * Sends a request of the main process, which passes the same hooks and uses the same cookies as those of pages.
   * Rejects only when no response comes.
   */
  request(request: HttpRequest): Promise<HttpResponse>;
  clearCache(): Promise<void>;
  clearHostResolverCache(): Promise<void>;
  clearCodeCache(): Promise<void>;
  /**
   * The engine reads the settings for DNS over HTTPS and for the network log only when it starts. A later call
   * changes nothing, and returns whether its values are in force.
   */
  setSecureDns(mode: 'off' | 'automatic' | 'secure', servers: string[]): boolean;
  startNetLog(path: string): boolean;
}

// ---------------------------------------------------------------------------------------------------------------
// Desktop and operating system

export interface OpenDialogOptions {
  title?: string;
  defaultPath?: string;
  buttonLabel?: string;
  filters?: { name: string; extensions: string[] }[];
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'showHiddenFiles' | 'createDirectory')[];
}

export interface Display {
  size: Size;
  workArea: Rectangle;
}

export type DesktopFacility =
  | 'error-box'
  | 'open-dialog'
  | 'notification'
  | 'open-external'
  | 'show-item'
  | 'volume'
  | 'power-events'
  | 'idle-time'
  | 'sleep-blocker';

export interface Desktop {
  /** Whether the system has what the facility needs; calls without it are logged and do nothing. */
  has(facility: DesktopFacility): boolean;
  /** Settles when the user has closed the box. */
  showErrorBox(title: string, text: string): Promise<void>;
  showOpenDialog(
    window: Window | null,
    options: OpenDialogOptions,
  ): Promise<{ canceled: boolean; filePaths: string[] }>;
  notify(options: { title: string; body: string; icon?: string }): void;
  /** Opens an address with the desktop's browser. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder with its application; an error text, or "" when it worked. */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
  getPrimaryDisplay(): Promise<Display>;
  /** Shortcuts within the client's own windows, "CommandOrControl+Shift+Z". */
  registerShortcut(accelerator: string, run: () => void): Unsubscribe;
  /** The display stays on until the returned function is called. */
  blockDisplaySleep(): Unsubscribe;
  readonly volume: {
    get(): Promise<number>;
    set(percent: number): Promise<void>;
    isMuted(): Promise<boolean>;
    setMuted(isMuted: boolean): Promise<void>;
  };
  /** Makes a microphone or loudspeaker the system's default. The label is the one that pages see. */
  setDefaultDevice(kind: SoundDeviceKind, label: string): Promise<void>;
  startTracing(categories: string[]): Promise<void>;
  /** Writes the trace and returns its path. */
  stopTracing(path: string): Promise<string>;
}

export type PowerEvents = { suspend: []; resume: []; 'lock-screen': []; 'unlock-screen': [] };

export interface Power extends Events<PowerEvents> {
  getIdleSeconds(): Promise<number>;
}

export type RegistryType =
  'REG_SZ' | 'REG_EXPAND_SZ' | 'REG_DWORD' | 'REG_QWORD' | 'REG_MULTI_SZ' | 'REG_BINARY';

/** The Windows registry; elsewhere a file in the user-data folder takes its place. */
export interface Registry {
  /** "" on any failure. */
  read(key: string, name: string): Promise<string>;
  write(
    key: string,
    values: Record<string, { value: string | number | bigint; type: RegistryType }>,
  ): Promise<void>;
}

export interface Shell {
  readonly application: Application;
  readonly windows: Windows;
  readonly messages: Messages;
  readonly network: Network;
  readonly desktop: Desktop;
  readonly power: Power;
  readonly registry: Registry;
}
