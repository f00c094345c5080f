import type { Protocol } from 'devtools-protocol';
import { Events } from '../../vocabulary/emitter';
import type { EngineSession } from '../engine/session';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';

/** Milliseconds for which a "beforeunload" question belongs to what has happened before it. */
const QUESTION_TIME = 1000;

export type DialogEvents = {
  /** The browser shows a dialog of this frame. `inARow` counts those that follow each other without a pause. */
  opened: [frameId: string, inARow: number];
  /** The user wants to close the window; it stays until the shell closes it. */
  'close-wanted': [];
};

/** The browser's dialogs over one window, and its question ("beforeunload") before a page is left. */
export class HostDialogs extends Events<DialogEvents> {
  /** The id of the frame whose dialog is open; "" while there is none. */
  private askingFrame = '';
  private isOnScreen = true;
  private inARow = 0;
  private endedAt = Number.NEGATIVE_INFINITY;
  private refusedAt = Number.NEGATIVE_INFINITY;
  private askedAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly session: EngineSession,
    private readonly isHeadless: boolean,
  ) {
    super();
    session.on('Page.javascriptDialogOpening', event => inBackground(this.decide(event)));
    session.on('Page.javascriptDialogClosed', ({ frameId }) => {
      // A second dialog closes the first one.
      if (frameId === this.askingFrame) this.askingFrame = '';
      this.endedAt = performance.now();
    });
  }

  get isOpen(): boolean {
    return this.askingFrame !== '';
  }

  /** The next dialog doesn't follow the last one: the window is used by another page then. */
  startAnew(): void {
    this.inARow = 0;
    this.endedAt = Number.NEGATIVE_INFINITY;
  }

  /**
   * Notes whether the window is on the screen. Dialogs in another one are ended: nobody could answer them, and all pages
   * that share the process would wait.
   */
  setOnScreen(on: boolean): void {
    this.isOnScreen = on;
    if (!on && this.isOpen) this.end();
  }

  /** Notes that a page tries to navigate the whole window, which will be refused. */
  noteRefusal(): void {
    this.refusedAt = performance.now();
  }

  /** Notes that the engine has asked the host page whether it may be left. */
  noteQuestion(): void {
    this.askedAt = performance.now();
  }

  private async decide({
    type,
    hasBrowserHandler,
    frameId,
  }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<void> {
    if (type !== 'beforeunload') {
      // Without a display nobody could answer, and the page would wait for ever.
      if (this.isHeadless || !hasBrowserHandler) this.answer({ accept: type === 'alert' });
      else this.opened(frameId);
      return;
    }
    // The engine asks in the same way before a navigation and before it closes the window. It asks only once: for the
    // host page, or for a page in it that has a "beforeunload" listener of its own.
    const isOwn = frameId === this.session.target.id;
    const isNavigation = isOwn ? isRecent(this.refusedAt) : !(await this.isClosing());
    this.answer({ accept: isNavigation && !isOwn });
    if (!isNavigation) this.emit('close-wanted');
    this.refusedAt = Number.NEGATIVE_INFINITY;
    this.askedAt = Number.NEGATIVE_INFINITY;
  }

  private opened(frameId: string): void {
    this.askingFrame = frameId;
    this.inARow = isRecent(this.endedAt) ? this.inARow + 1 : 1;
    this.emit('opened', frameId, this.inARow);
    if (!this.isOnScreen && this.isOpen) this.end();
  }

  /**
   * Whether the engine has asked the host page, too. A page's own navigation doesn't concern it, however long the page
   * takes to answer.
   */
  private async isClosing(): Promise<boolean> {
    // The host page has heard the question before it answers this.
    const answer = this.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    await within(answer, QUESTION_TIME);
    return isRecent(this.askedAt) && !isRecent(this.refusedAt);
  }

  /**
   * Ends the open dialog if its frame has gone: until then it would hold up all pages that share the frame's process, and
   * the user's answer could crash the browser.
   */
  endIn(isGone: (frameId: string) => boolean): void {
    if (this.isOpen && isGone(this.askingFrame)) this.end();
  }

  end(): void {
    this.askingFrame = '';
    this.answer({ accept: false });
  }

  private answer(params: { accept: boolean }): void {
    inBackground(this.session.send('Page.handleJavaScriptDialog', params));
  }
}

const isRecent = (time: number): boolean => performance.now() - time < QUESTION_TIME;
