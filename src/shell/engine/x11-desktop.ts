import { promisify } from 'node:util';
import type { Client, Display, DisplayEvent } from 'x11';
import { inBackground } from '../tools/in-background';
import { HOST_PAGE_HOSTNAME } from './host-server';

const ANY_TYPE = 0;
/** The event mask with which a message to the root window reaches the window manager. */
const WINDOW_MANAGER_MASK = 0x180000;
const UNMAP_NOTIFY = 18;
const CLIENT_MESSAGE = 33;
const WM_CLASS_ATOM = 67;
const VIEWABLE = 2;
/** Event masks: whether the display reports changes of the window itself, or of the windows in it. */
const EVENT_MASKS = { none: 0, ofItsWindows: 0x80000, ofItself: 0x420000 };

/**
 * Changes frame, icon, visibility and state of the browser's windows, which the browser itself can't, over a
 * connection of our own to the X11 display.
 */
export class X11Desktop {
  private readonly atomRequests = new Map<string, Promise<number>>();
  /** Icons that the shell has given, by window. */
  private readonly iconsByWindow = new Map<number, Buffer>();
  /**
   * New windows of the browser, which shows them before the shell can place them. Until the shell shows or hides such
   * a window, it bypasses the window manager, which would show it, and list it in the task bar under an address.
   */
  private readonly newWindowIds = new Set<number>();

  private constructor(
    private readonly client: Client,
    private readonly rootId: number,
  ) {
    client.on('event', event => inBackground(this.onEvent(event)));
    client.ChangeWindowAttributes(rootId, { eventMask: EVENT_MASKS.ofItsWindows });
  }

  /** Connects to the display. Null where it can't be reached; windows then keep the frames of the system. */
  static async open(): Promise<X11Desktop | null> {
    try {
      // Only the package's default export is the same in the bundled client and outside it.
      const { default: x11 } = await import('x11');
      const { client, screen }: Display = await promisify(x11.createClient)();
      // The display reports an error when a request names a window that has just closed.
      client.on('error', () => {});
      return new X11Desktop(client, screen[0]!.root);
    } catch (error) {
      console.warn('windows keep the frames of the system, its display cannot be reached:', error);
      return null;
    }
  }

  close(): void {
    this.client.terminate();
  }

  /** The window whose title ends with `titleEnd`; 0 when there is none. */
  async findWindowId(titleEnd: string): Promise<number> {
    for (const windowId of [...this.newWindowIds, ...(await this.findManagedWindowIds())]) {
      if ((await this.readProperty(windowId, '_NET_WM_NAME')).toString().endsWith(titleEnd)) return windowId;
    }
    return 0;
  }

  /** The windows that the window manager knows, among them those that came before the shell could watch. */
  private async findManagedWindowIds(): Promise<number[]> {
    const idBytes = await this.readProperty(this.rootId, '_NET_CLIENT_LIST');
    return Array.from({ length: idBytes.length / 4 }, (_, index) => idBytes.readUInt32LE(index * 4));
  }

  async setFrame(windowId: number, hasFrame: boolean): Promise<void> {
    const hintsAtom = await this.atomOf('_MOTIF_WM_HINTS');
    // Only the field of decorations counts: all or none.
    this.client.ChangeProperty(
      0,
      windowId,
      hintsAtom,
      hintsAtom,
      32,
      toUint32Buffer(2, 0, hasFrame ? 1 : 0, 0, 0),
    );
  }

  /** Four bytes a pixel: blue, green, red, opacity. */
  async setIcon(windowId: number, size: number, pixels: Buffer): Promise<void> {
    this.iconsByWindow.set(windowId, Buffer.concat([toUint32Buffer(size, size), pixels]));
    this.client.ChangeWindowAttributes(windowId, { eventMask: EVENT_MASKS.ofItself });
    await this.restoreIcon(windowId);
  }

  /** Puts the window's icon back: the browser puts a small one of its own in its place whenever it shows the window. */
  private async restoreIcon(windowId: number): Promise<void> {
    const icon = this.iconsByWindow.get(windowId);
    if (!icon || (await this.readProperty(windowId, '_NET_WM_ICON')).equals(icon)) return;
    const [iconAtom, typeAtom] = await Promise.all([this.atomOf('_NET_WM_ICON'), this.atomOf('CARDINAL')]);
    this.client.ChangeProperty(0, windowId, iconAtom, typeAtom, 32, icon);
  }

  private async onEvent({ name, wid: windowId, atom }: DisplayEvent): Promise<void> {
    if (name === 'CreateNotify') {
      this.client.ChangeWindowAttributes(windowId, { eventMask: EVENT_MASKS.ofItself });
      // The window's class may have been set before the display was asked to report changes.
      await this.checkClass(windowId);
    } else if (name === 'DestroyNotify') {
      this.iconsByWindow.delete(windowId);
      this.newWindowIds.delete(windowId);
    } else if (name === 'PropertyNotify' && atom === WM_CLASS_ATOM) await this.checkClass(windowId);
    else if (name === 'PropertyNotify' && atom === (await this.atomOf('_NET_WM_ICON'))) {
      await this.restoreIcon(windowId);
    }
  }

  /** Finds out by its class whether a new window is one of the browser's. */
  private async checkClass(windowId: number): Promise<void> {
    const className = (await this.readProperty(windowId, 'WM_CLASS')).toString();
    if (className.startsWith(HOST_PAGE_HOSTNAME)) {
      this.newWindowIds.add(windowId);
      this.client.ChangeWindowAttributes(windowId, { overrideRedirect: 1 });
    } else if (className) this.client.ChangeWindowAttributes(windowId, { eventMask: EVENT_MASKS.none });
  }

  setShown(windowId: number, isShown: boolean): void {
    if (this.newWindowIds.delete(windowId))
      this.client.ChangeWindowAttributes(windowId, { overrideRedirect: 0 });
    if (isShown) this.client.MapWindow(windowId);
    else {
      this.client.UnmapWindow(windowId);
      // The display tells the window manager nothing when the window is minimised, because it isn't on the screen.
      this.sendToWindowManager(UNMAP_NOTIFY, this.rootId, windowId);
    }
  }

  /** Whether the window is not on the screen yet. False for one that has closed, so that nobody waits for it. */
  isAppearing(windowId: number): Promise<boolean> {
    return new Promise(resolve =>
      this.client.GetWindowAttributes(windowId, (error, attributes) =>
        resolve(!error && attributes.mapState !== VIEWABLE),
      ),
    );
  }

  /**
   * Removes the window's background, which would flash until the browser has drawn the window. What the screen showed
   * there before stays until then.
   */
  removeBackground(windowId: number): void {
    this.client.ChangeWindowAttributes(windowId, { backgroundPixmap: 0 });
  }

  async setSkipTaskbar(windowId: number, skipsTaskbar: boolean): Promise<void> {
    const [stateAtom, skipTaskbarAtom] = await Promise.all([
      this.atomOf('_NET_WM_STATE'),
      this.atomOf('_NET_WM_STATE_SKIP_TASKBAR'),
    ]);
    this.sendToWindowManager(
      CLIENT_MESSAGE,
      windowId,
      stateAtom,
      skipsTaskbar ? 1 : 0,
      skipTaskbarAtom,
      0,
      1,
    );
  }

  private sendToWindowManager(type: number, ...values: number[]): void {
    const event = Buffer.alloc(32);
    event.set([type, type === CLIENT_MESSAGE ? 32 : 0]);
    event.set(toUint32Buffer(...values), 4);
    this.client.SendEvent(this.rootId, 0, WINDOW_MANAGER_MASK, event);
  }

  private atomOf(name: string): Promise<number> {
    const earlierRequest = this.atomRequests.get(name);
    if (earlierRequest) return earlierRequest;
    const request = new Promise<number>((resolve, reject) =>
      this.client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom))),
    );
    this.atomRequests.set(name, request);
    return request;
  }

  private async readProperty(windowId: number, name: string): Promise<Buffer> {
    const propertyAtom = await this.atomOf(name);
    return new Promise(resolve =>
      this.client.GetProperty(0, windowId, propertyAtom, ANY_TYPE, 0, 10_000, (error, result) =>
        resolve(error ? Buffer.alloc(0) : result.data),
      ),
    );
  }
}

function toUint32Buffer(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, index) => {
    bytes.writeUInt32LE(value, index * 4);
  });
  return bytes;
}
