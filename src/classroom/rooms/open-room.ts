import { inBackground } from '../../base/log/background';
import { Events } from '../../shell/tools/events';
import { within } from '../../shell/tools/time-limit';
import type { Page, Window } from '../../shell/types';
import { CLOSE_WANTED } from '../../vocabulary';

/** A page that doesn't answer keeps nobody in its room (ms). */
const ANSWER_LIMIT = 1000;
const MAY_CLOSE = `document.dispatchEvent(new Event('${CLOSE_WANTED}', { cancelable: true }))`;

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
export class OpenRoom extends Events<RoomNews> {
  /** Another room takes its place: the home page stays out of sight. */
  isLedOn = false;
  private window: Window | undefined;

  get isOpen(): boolean {
    return this.window !== undefined;
  }

  /** `pageToAsk` has the button by which the student leaves. */
  enter(window: Window, pageToAsk: () => Page = () => window.page): void {
    this.window = window;
    window.on('close-wanted', question => {
      question.prevent();
      inBackground('question before a room closes', closeUnlessKept(window, pageToAsk()));
    });
    window.on('close', () => this.emit('closing', window));
    window.on('closed', () => {
      this.window = undefined;
      this.emit('closed');
      this.isLedOn = false;
    });
  }

  /** Every way into a room waits for this. Settles at once for a student who is at home. */
  async leave(): Promise<void> {
    if (!this.window) return;
    const hasGone = new Promise<void>(resolve => this.once('closed', resolve));
    this.window.close();
    await hasGone;
  }
}

/** A class that ends by a slip of the hand is lost for good: its page may ask first. */
async function closeUnlessKept(window: Window, page: Page): Promise<void> {
  const answer = page.executeJavaScript<boolean>(MAY_CLOSE).catch(() => true);
  if ((await within(answer, ANSWER_LIMIT)) !== false) window.close();
}

export const openRoom = new OpenRoom();
