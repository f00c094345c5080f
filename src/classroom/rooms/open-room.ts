import type { Page, Window } from '../../shell/types';
import { Events } from '../../vocabulary/emitter';
import { askBeforeClosing } from './close-question';

interface RoomNews {
  /** Its window begins to close, whoever closes it. */
  closing: [window: Window];
  closed: [];
  /** A page without which there is no class has died. */
  lost: [];
}

/**
 * The one room that the student is in: a class, an older class, a downloaded lesson. A room of any kind joins by
 * telling `enter` its window. Leaving a room is closing its window: the room ends with it what it has begun.
 */
class OpenRoom extends Events<RoomNews> {
  /** Another room takes its place: the home page stays out of sight. */
  isLedOn = false;
  /** The student is at home already; the window still ends its pages. */
  isClosing = false;
  private window: Window | undefined;

  get isOpen(): boolean {
    return this.window !== undefined;
  }

  /** `pageToAsk` has the button by which the student leaves. */
  enter(window: Window, pageToAsk: () => Page = () => window.page): void {
    this.window = window;
    askBeforeClosing(window, pageToAsk);
    window.on('close', () => {
      this.isClosing = true;
      this.emit('closing', window);
    });
    window.on('closed', () => {
      this.window = undefined;
      this.isClosing = false;
      this.emit('closed');
      this.isLedOn = false;
    });
  }

  /** Leaves the room that is open now, whenever it is called, and none that has come after it. */
  get wayOut(): () => Promise<void> {
    const { window } = this;
    return async () => {
      if (window && window === this.window) await this.leave();
    };
  }

  /** Every way into a room waits for this. Settles at once for a student who is at home. */
  async leave(): Promise<void> {
    if (!this.window) return;
    const hasGone = new Promise<void>(resolve => this.once('closed', resolve));
    this.window.close();
    await hasGone;
  }
}

export const openRoom = new OpenRoom();
