import type { Page, Window } from '../../shell/types';
import { Events } from '../../vocabulary/emitter';
import { askBeforeClosing } from './close-question';

/**
 * A room from its opening until its window has gone. Whoever begins to leave it holds on to it: by the time he goes on,
 * another one may be open.
 */
export class Room {
  /** Another room takes its place: the home page stays out of sight. */
  isLedOn = false;
  /** The student is somewhere else already; the window may still end its pages. */
  isLeft = false;
  /** What the room's page gave when it asked to leave: the home page gets it back. */
  wish: unknown;

  constructor(
    readonly window: Window,
    /** The page that the student sees, with the button by which he leaves. */
    readonly page: () => Page,
  ) {}

  /** Closes its window, and settles when that has gone. */
  async leave(): Promise<void> {
    if (this.window.isDestroyed) return;
    const hasGone = new Promise<void>(resolve => this.window.once('closed', resolve));
    this.window.close();
    await hasGone;
  }
}

interface RoomNews {
  /** The room's window begins to close, whoever closes it. */
  closing: [room: Room];
  /** A page without which there is no class has died. */
  lost: [];
}

/**
 * The one room that the student is in: a class, an older class, a downloaded lesson. A room of any kind joins by
 * telling `enter` its window. Leaving a room is closing its window: the room ends with it what it has begun.
 */
class OpenRoom extends Events<RoomNews> {
  current: Room | undefined;

  get isOpen(): boolean {
    return this.current !== undefined;
  }

  enter(window: Window, page: () => Page = () => window.page): void {
    const room = new Room(window, page);
    this.current = room;
    askBeforeClosing(window, page);
    window.on('close', () => {
      room.isLeft = true;
      this.emit('closing', room);
    });
    window.on('closed', () => {
      this.current = undefined;
    });
  }

  /** Every way into a room waits for this. Settles at once for a student who is at home. */
  async leave(): Promise<void> {
    await this.current?.leave();
  }

  /** A room that the student has left neither comes up again nor takes the home page away. */
  hasLeft(window: Window): boolean {
    const { current } = this;
    return window.isDestroyed || (current?.window === window && current.isLeft);
  }
}

export const openRoom = new OpenRoom();
