import type { Page, Window } from '../../shell/types';
import { Events } from '../../vocabulary/emitter';
import { askBeforeClosing } from './close-question';

/**
 * A room, from its opening until its window has gone. Code that leaves a room keeps a reference to it, because after an
 * `await` another room may be open.
 */
export class Room {
  /** Another room takes its place: the home page stays out of sight. */
  isBeingReplaced = false;
  /** The student is somewhere else already; the window may still end its pages. */
  isLeft = false;
  /** The student has tried to close the window, and its page hasn't answered yet. */
  isBeingClosed = false;
  /** The arguments with which the room's page has asked to leave. They are handed to the home page. */
  exitArguments: unknown;

  constructor(
    readonly window: Window,
    /** The page that the student sees, with the button for leaving. */
    readonly getPage: () => Page,
  ) {}

  /** Closes its window, and settles when that has gone. */
  async leave(): Promise<void> {
    if (this.window.isDestroyed) return;
    const whenClosed = new Promise<void>(resolve => this.window.once('closed', resolve));
    this.window.close();
    await whenClosed;
  }
}

interface RoomEvents {
  /** The room's window begins to close, whoever closes it. */
  closing: [room: Room];
  /** A page without which there is no class has died. */
  lost: [];
}

/**
 * The one room that the student is in: a class, an older class or a downloaded lesson. Each kind of room passes its
 * window to `enter`. A room is left by closing its window, and then ends whatever it has started.
 */
class ActiveRoom extends Events<RoomEvents> {
  current: Room | undefined;

  get isOpen(): boolean {
    return this.current !== undefined;
  }

  enter(window: Window, getPage: () => Page = () => window.page): void {
    const room = new Room(window, getPage);
    this.current = room;
    askBeforeClosing(room);
    window.on('close', () => {
      room.isLeft = true;
      this.emit('closing', room);
    });
    window.on('closed', () => {
      this.current = undefined;
    });
  }

  /** Leaves the open room, if there is one. Every way into another room waits for this. */
  async leave(): Promise<void> {
    await this.current?.leave();
  }

  /** Whether the student has left the room in this window. It must not be shown again then, nor hide the home page. */
  hasLeft(window: Window): boolean {
    const { current } = this;
    return window.isDestroyed || (current?.window === window && current.isLeft);
  }
}

export const activeRoom = new ActiveRoom();
