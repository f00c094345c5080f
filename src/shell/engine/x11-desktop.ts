import { promisify } from 'node:util';
import type { Client, Display } from 'x11';

const ANY_TYPE = 0;
/** Window managers listen for wishes that are sent to the root window with this mask. */
const TO_WINDOW_MANAGER = 0x180000;
const CLIENT_MESSAGE = 33;

export type X11State = 'ABOVE' | 'SKIP_TASKBAR';

/** Does to the browser's windows what the browser itself cannot do, over a connection of our own to the display. */
export class X11Desktop {
  private readonly atoms = new Map<string, Promise<number>>();

  private constructor(
    private readonly client: Client,
    private readonly root: number,
  ) {}

  /** Nothing where the display cannot be reached; windows then keep their frames. */
  static async open(): Promise<X11Desktop | null> {
    try {
      // As the default alone it is the same in the bundled client and outside it.
      const { default: x11 } = await import('x11');
      const { client, screen }: Display = await promisify(x11.createClient)();
      // A window may have gone before a wish about it arrives.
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

  /** The window whose title ends so; 0 when there is none. */
  async find(titleEnd: string): Promise<number> {
    const list = await this.read(this.root, '_NET_CLIENT_LIST');
    for (let at = 0; at < list.length; at += 4) {
      const window = list.readUInt32LE(at);
      if ((await this.read(window, '_NET_WM_NAME')).toString().endsWith(titleEnd)) return window;
    }
    return 0;
  }

  async setFrame(window: number, on: boolean): Promise<void> {
    const hints = await this.atom('_MOTIF_WM_HINTS');
    // Only the field of decorations counts: all or none.
    this.client.ChangeProperty(0, window, hints, hints, 32, numbers(2, 0, on ? 1 : 0, 0, 0));
  }

  /** Four bytes a pixel: blue, green, red, opacity. */
  async setIcon(window: number, size: number, pixels: Buffer): Promise<void> {
    const [icon, type] = await Promise.all([this.atom('_NET_WM_ICON'), this.atom('CARDINAL')]);
    this.client.ChangeProperty(0, window, icon, type, 32, Buffer.concat([numbers(size, size), pixels]));
  }

  setShown(window: number, on: boolean): void {
    if (on) this.client.MapWindow(window);
    else this.client.UnmapWindow(window);
  }

  /** Until the browser draws the window, what was there before is seen in its place: a ground of its own would flash. */
  removeGround(window: number): void {
    this.client.ChangeWindowAttributes(window, { backgroundPixmap: 0 });
  }

  async setState(window: number, state: X11State, on: boolean): Promise<void> {
    const [type, value] = await Promise.all([
      this.atom('_NET_WM_STATE'),
      this.atom(`_NET_WM_STATE_${state}`),
    ]);
    const head = Buffer.from([CLIENT_MESSAGE, 32, 0, 0]);
    const event = Buffer.concat([head, numbers(window, type, on ? 1 : 0, value, 0, 1, 0)]);
    this.client.SendEvent(this.root, 0, TO_WINDOW_MANAGER, event);
  }

  private atom(name: string): Promise<number> {
    const known = this.atoms.get(name);
    if (known) return known;
    const asked = new Promise<number>((resolve, reject) =>
      this.client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom))),
    );
    this.atoms.set(name, asked);
    return asked;
  }

  private async read(window: number, name: string): Promise<Buffer> {
    const property = await this.atom(name);
    return new Promise(resolve =>
      this.client.GetProperty(0, window, property, ANY_TYPE, 0, 10_000, (error, result) =>
        resolve(error ? Buffer.alloc(0) : result.data),
      ),
    );
  }
}

function numbers(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, index) => {
    bytes.writeUInt32LE(value, index * 4);
  });
  return bytes;
}
