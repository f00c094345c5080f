import { promisify } from 'node:util';
import type { Client, Display, DisplayEvent } from 'x11';
import { inBackground } from '../tools/in-background';
import { HOST_NAME } from './host-server';

const ANY_TYPE = 0;
/** The event mask with which a message to the root window reaches the window manager. */
const WINDOW_MANAGER_MASK = 0x180000;
const CLIENT_MESSAGE = 33;
const WM_CLASS = 67;
const VIEWABLE = 2;
/** Event masks: whether the display reports changes of the window itself, or of the windows in it. */
const EVENT_MASKS = { none: 0, ofItsWindows: 0x80000, ofItself: 0x420000 };

/**
 * Changes frame, icon, visibility and state of the browser's windows, which the browser itself can't, over a
 * connection of our own to the X11 display.
 */
export class X11Desktop {
  private readonly atoms = new Map<string, Promise<number>>();
  /** Icons that the shell has given, by window. */
  private readonly icons = new Map<number, Buffer>();
  /**
   * New windows of the browser, which shows them before the shell can place them. Until the shell shows or hides such
   * a window, it bypasses the window manager, which would show it, and list it in the task bar under an address.
   */
  private readonly newWindows = new Set<number>();

  private constructor(
    private readonly client: Client,
    private readonly root: number,
  ) {
    client.on('event', event => inBackground(this.onEvent(event)));
    client.ChangeWindowAttributes(root, { eventMask: EVENT_MASKS.ofItsWindows });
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
  async findWindow(titleEnd: string): Promise<number> {
    for (const window of [...this.newWindows, ...(await this.managedWindows())]) {
      if ((await this.readProperty(window, '_NET_WM_NAME')).toString().endsWith(titleEnd)) return window;
    }
    return 0;
  }

  /** The windows that the window manager knows, among them those that came before the shell could watch. */
  private async managedWindows(): Promise<number[]> {
    const list = await this.readProperty(this.root, '_NET_CLIENT_LIST');
    return Array.from({ length: list.length / 4 }, (_, index) => list.readUInt32LE(index * 4));
  }

  async setFrame(window: number, on: boolean): Promise<void> {
    const hints = await this.atom('_MOTIF_WM_HINTS');
    // Only the field of decorations counts: all or none.
    this.client.ChangeProperty(0, window, hints, hints, 32, uint32Buffer(2, 0, on ? 1 : 0, 0, 0));
  }

  /** Four bytes a pixel: blue, green, red, opacity. */
  async setIcon(window: number, size: number, pixels: Buffer): Promise<void> {
    this.icons.set(window, Buffer.concat([uint32Buffer(size, size), pixels]));
    this.client.ChangeWindowAttributes(window, { eventMask: EVENT_MASKS.ofItself });
    await this.restoreIcon(window);
  }

  /** Puts the window's icon back: the browser puts a small one of its own in its place whenever it shows the window. */
  private async restoreIcon(window: number): Promise<void> {
    const icon = this.icons.get(window);
    if (!icon || (await this.readProperty(window, '_NET_WM_ICON')).equals(icon)) return;
    const [name, type] = await Promise.all([this.atom('_NET_WM_ICON'), this.atom('CARDINAL')]);
    this.client.ChangeProperty(0, window, name, type, 32, icon);
  }

  private async onEvent({ name, wid: window, atom }: DisplayEvent): Promise<void> {
    if (name === 'CreateNotify') {
      this.client.ChangeWindowAttributes(window, { eventMask: EVENT_MASKS.ofItself });
      // The window's class may have been set before the display was asked to report changes.
      await this.checkClass(window);
    } else if (name === 'DestroyNotify') {
      this.icons.delete(window);
      this.newWindows.delete(window);
    } else if (name === 'PropertyNotify' && atom === WM_CLASS) await this.checkClass(window);
    else if (name === 'PropertyNotify' && atom === (await this.atom('_NET_WM_ICON'))) {
      await this.restoreIcon(window);
    }
  }

  /** Finds out by its class whether a new window is one of the browser's. */
  private async checkClass(window: number): Promise<void> {
    const name = (await this.readProperty(window, 'WM_CLASS')).toString();
    if (name.startsWith(HOST_NAME)) {
      this.newWindows.add(window);
      this.client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    } else if (name) this.client.ChangeWindowAttributes(window, { eventMask: EVENT_MASKS.none });
  }

  setShown(window: number, on: boolean): void {
    if (this.newWindows.delete(window)) this.client.ChangeWindowAttributes(window, { overrideRedirect: 0 });
    if (on) this.client.MapWindow(window);
    else this.client.UnmapWindow(window);
  }

  /** Whether the window is not on the screen yet. False for one that has closed, so that nobody waits for it. */
  isAppearing(window: number): Promise<boolean> {
    return new Promise(resolve =>
      this.client.GetWindowAttributes(window, (error, attributes) =>
        resolve(!error && attributes.mapState !== VIEWABLE),
      ),
    );
  }

  /**
   * Removes the window's background, which would flash until the browser has drawn the window. What the screen showed
   * there before stays until then.
   */
  removeBackground(window: number): void {
    this.client.ChangeWindowAttributes(window, { backgroundPixmap: 0 });
  }

  async setSkipTaskbar(window: number, on: boolean): Promise<void> {
    const [type, value] = await Promise.all([
      this.atom('_NET_WM_STATE'),
      this.atom('_NET_WM_STATE_SKIP_TASKBAR'),
    ]);
    const head = Buffer.from([CLIENT_MESSAGE, 32, 0, 0]);
    const event = Buffer.concat([head, uint32Buffer(window, type, on ? 1 : 0, value, 0, 1, 0)]);
    this.client.SendEvent(this.root, 0, WINDOW_MANAGER_MASK, event);
  }

  private atom(name: string): Promise<number> {
    const cached = this.atoms.get(name);
    if (cached) return cached;
    const request = new Promise<number>((resolve, reject) =>
      this.client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom))),
    );
    this.atoms.set(name, request);
    return request;
  }

  private async readProperty(window: number, name: string): Promise<Buffer> {
    const property = await this.atom(name);
    return new Promise(resolve =>
      this.client.GetProperty(0, window, property, ANY_TYPE, 0, 10_000, (error, result) =>
        resolve(error ? Buffer.alloc(0) : result.data),
      ),
    );
  }
}

function uint32Buffer(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, index) => {
    bytes.writeUInt32LE(value, index * 4);
  });
  return bytes;
}
