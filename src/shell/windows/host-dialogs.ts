import type { Protocol } from 'devtools-protocol';
import { Events } from '../../vocabulary/emitter';
import type { EngineSession } from '../engine/session';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';

/** A "beforeunload" question belongs to what has happened within this time before it. */
const RECENT_MS = 1000;

export type DialogEvents = {
  /** The browser shows a dialog of this frame. `dialogsInARow` counts those that follow each other without a pause. */
  opened: [frameId: string, dialogsInARow: number];
  /** The user wants to close the window; it stays until the shell closes it. */
  'close-wanted': [];
};

/** The browser's dialogs over one window, and its question ("beforeunload") before a page is left. */
export class HostDialogs extends Events<DialogEvents> {
  /** The id of the frame whose dialog is open; "" while there is none. */
  private askingFrameId = '';
  private isOnScreen = true;
  private dialogsInARow = 0;
  private lastDialogEndedAt = Number.NEGATIVE_INFINITY;
  private navigationRefusedAt = Number.NEGATIVE_INFINITY;
  private hostPageAskedAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly session: EngineSession,
    private readonly isHeadless: boolean,
  ) {
    super();
    session.on('Page.javascriptDialogOpening', event => inBackground(this.onDialog(event)));
    session.on('Page.javascriptDialogClosed', ({ frameId }) => {
      // A second dialog closes the first one.
      if (frameId === this.askingFrameId) this.askingFrameId = '';
      this.lastDialogEndedAt = performance.now();
    });
  }

  get isOpen(): boolean {
    return this.askingFrameId !== '';
  }

  /** Called when another page gets the window: its first dialog doesn't follow the last one. */
  resetCount(): void {
    this.dialogsInARow = 0;
    this.lastDialogEndedAt = Number.NEGATIVE_INFINITY;
  }

  /**
   * Notes whether the window is on the screen. Dialogs in another one are ended: nobody could answer them, and all pages
   * that share the process would wait.
   */
  setOnScreen(isOnScreen: boolean): void {
    this.isOnScreen = isOnScreen;
    if (!isOnScreen && this.isOpen) this.end();
  }

  /** Notes that a page tries to navigate the whole window, which will be refused. */
  noteRefusedNavigation(): void {
    this.navigationRefusedAt = performance.now();
  }

  /** Notes that the engine has asked the host page whether it may be left. */
  noteUnloadQuestion(): void {
    this.hostPageAskedAt = performance.now();
  }

  private async onDialog({
    type,
    hasBrowserHandler,
    frameId,
  }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<void> {
    if (type !== 'beforeunload') {
      // Without a display nobody could answer, and the page would wait for ever.
      if (this.isHeadless || !hasBrowserHandler) this.answer({ accept: type === 'alert' });
      else this.trackDialog(frameId);
      return;
    }
    // The engine asks in the same way before a navigation and before it closes the window. It asks only once: for the
    // host page, or for a page in it that has a "beforeunload" listener of its own.
    const isHostPage = frameId === this.session.target.id;
    const isNavigation = isHostPage ? isRecent(this.navigationRefusedAt) : !(await this.isClosing());
    this.answer({ accept: isNavigation && !isHostPage });
    if (!isNavigation) this.emit('close-wanted');
    this.navigationRefusedAt = Number.NEGATIVE_INFINITY;
    this.hostPageAskedAt = Number.NEGATIVE_INFINITY;
  }

  private trackDialog(frameId: string): void {
    this.askingFrameId = frameId;
    this.dialogsInARow = isRecent(this.lastDialogEndedAt) ? this.dialogsInARow + 1 : 1;
    this.emit('opened', frameId, this.dialogsInARow);
    if (!this.isOnScreen && this.isOpen) this.end();
  }

  /**
   * Whether the window is about to close: only then has the engine asked the host page, too. Before a page's own
   * navigation, it asks only that page.
   */
  private async isClosing(): Promise<boolean> {
    // The host page has heard the question before it answers this.
    const whenAnswered = this.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    await within(whenAnswered, RECENT_MS);
    return isRecent(this.hostPageAskedAt) && !isRecent(this.navigationRefusedAt);
  }

  /**
   * Ends the open dialog if its frame has gone: until then it would hold up all pages that share the frame's process, and
   * the user's answer could crash the browser.
   */
  endIfGone(isGone: (frameId: string) => boolean): void {
    if (this.isOpen && isGone(this.askingFrameId)) this.end();
  }

  end(): void {
    this.askingFrameId = '';
    this.answer({ accept: false });
  }

  private answer(params: { accept: boolean }): void {
    inBackground(this.session.send('Page.handleJavaScriptDialog', params));
  }
}

const isRecent = (time: number): boolean => performance.now() - time < RECENT_MS;
