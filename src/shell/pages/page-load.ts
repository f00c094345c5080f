import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { EMPTY_PAGE_ADDRESS } from '../engine/reserved-addresses';
import type { EngineSession } from '../engine/session';
import { addressMap } from '../network/address-map';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import { describeError } from './engine-errors';
import type { LoadTracker } from './load-tracker';
import type { FrameSeat, ShellPage } from './page';

/** A navigation whose request the shell has not seen by then is lost and sent again, unless the browser is busy. */
const LOST_LIMIT_MS = 3000;
const MAX_ATTEMPTS = 3;
const CRASH_REPORT_DELAY_MS = 20;
export const BLANK = 'about:blank';
/** A page that is busy for longer is given up when another one is to take its place. */
export const BUSY_LIMIT_MS = 3000;
/** The same if the window is hidden: nobody waits for the new page, and a class in front may share the process. */
const HIDDEN_BUSY_LIMIT_MS = 10_000;

/** ERR_BLOCKED_BY_RESPONSE: the document's headers don't let a frame show it. */
export const REFUSED_CODE = -27;
/** The pause before the next try. An earlier one would be aborted by the end of the refused load. */
export const REFUSED_PAUSE_MS = 300;

/**
 * One load that the client has asked for, from then until the document has loaded. It goes on if the page moves to another
 * window meanwhile.
 */
export class PageLoad {
  /** Whether the engine has yet to start it. */
  isStarting = true;
  /** Whether the client has asked for another one since. */
  isReplaced = false;
  /** Whether the document is loaded past the page's service worker. */
  isPastWorker = false;

  constructor(
    private readonly page: ShellPage,
    private readonly tracker: LoadTracker,
    private readonly url: string,
  ) {
    refuseUnsafeAddress(url);
  }

  async run(): Promise<void> {
    let stopWaiting = () => {};
    // The engine never answers a load whose frame is taken away before it has begun.
    const whenClosed = new Promise<void>(resolve => {
      stopWaiting = this.page.once('destroyed', resolve);
    }).then(() => this.page.checkAlive());
    try {
      await Promise.race([this.load(), whenClosed]);
    } finally {
      stopWaiting();
    }
  }

  private async load(): Promise<void> {
    await this.page.whenProcessFree(this.url);
    const seat = await this.findSeat();
    this.page.checkAlive();
    try {
      const documentId = await this.navigate(seat);
      if (!(await this.isStillIn(seat))) throw createMovedError();
      if (documentId) await this.tracker.whenLoaded(documentId);
    } catch (error) {
      const isRefused = (error as ShellError).code === REFUSED_CODE;
      if (isRefused && !this.isPastWorker) return this.loadPastWorker();
      if (await this.isStillIn(seat)) throw error;
      // The view went to another window meanwhile, or its window was closed: the load goes on where it is now.
      await this.load();
    }
  }

  /**
   * Loads a refused document past the page's service worker. The worker may have kept it from a time when nobody had
   * changed its headers, or may have answered before the shell could do that, as after a start.
   */
  private async loadPastWorker(): Promise<void> {
    // Nobody waits for the answer: a page that has crashed gives none.
    const setBypass = (on: boolean) => {
      this.isPastWorker = on;
      this.page.session?.send('Network.setBypassServiceWorker', { bypass: on }).catch(() => {});
    };
    this.isStarting = true;
    await delay(REFUSED_PAUSE_MS);
    this.checkNotReplaced();
    setBypass(true);
    try {
      await this.load();
    } finally {
      setBypass(false);
    }
  }

  private checkNotReplaced(): void {
    if (this.isReplaced) throw createLoadError('net::ERR_ABORTED', this.url);
  }

  private async isStillIn(seat: FrameSeat): Promise<boolean> {
    return this.page.isDestroyed || this.page.hasCrashed || seat === (await this.findSeat());
  }

  /**
   * Finds the page's frame. If a window closes before it has made one, another window does; if a window's process
   * crashes, the window starts again, however often that happens.
   */
  private async findSeat(): Promise<FrameSeat> {
    for (let closedHostCount = 0; ; ) {
      try {
        return await this.page.whenSeated();
      } catch (error) {
        const kind = error instanceof ShellError ? error.kind : '';
        if (kind === 'closed') closedHostCount += 1;
        const isGone = kind === 'closed' || kind === 'crashed';
        if (!isGone || this.page.isDestroyed || closedHostCount === MAX_ATTEMPTS) throw error;
        // The window reports the same error until the shell has been told of the crash.
        if (kind === 'crashed') await delay(CRASH_REPORT_DELAY_MS);
      }
    }
  }

  /** Returns the document's id; none for a step within the document. */
  private async navigate({ host, frameId }: FrameSeat): Promise<string | undefined> {
    const { page, tracker } = this;
    const url = this.url === BLANK ? EMPTY_PAGE_ADDRESS : addressMap.toEngine(this.url);
    const mustRestart = page.hasCrashed || (await endIfStuck(page));
    // This load has waited for a busy or dying page, and must not replace a newer one.
    this.checkNotReplaced();
    if (mustRestart) {
      page.hasCrashed = false;
      const whenRestarted = host.call('restart', page.id, url);
      const [documentId] = await Promise.all([tracker.whenNextStarts(), whenRestarted]);
      return documentId;
    }
    // A page may have been closed meanwhile: the browser doesn't survive a load in a frame that is on its way out.
    page.checkAlive();
    // Until its first document is there a frame belongs to its window's page.
    const session = page.session ?? host.session;
    const { loaderId, errorText } = await startNavigation(session, { url, frameId });
    if (errorText) tracker.fail(loaderId!, errorText, url);
    return loaderId;
  }
}

/**
 * Refuses addresses that no page may lead to. A script ("javascript:") would run in the page that the frame shows. At
 * first that is the shell's own page, which can speak for all others. In a frame, some of the browser's own pages
 * ("chrome-untrusted://print") crash the whole browser.
 */
function refuseUnsafeAddress(url: string): void {
  const isUnsafe =
    URL.canParse(url) && /^(javascript|chrome(-untrusted)?|devtools):$/.test(new URL(url).protocol);
  if (isUnsafe) throw createLoadError('net::ERR_DISALLOWED_URL_SCHEME', url);
}

function createLoadError(text: string, url: string): ShellError {
  const { description, code } = describeError(text);
  return new ShellError('load-failed', `${description} (${code}) loading '${url}'`, { code, url });
}

export const createMovedError = () => new ShellError('load-failed', 'the page has moved to another window');

/**
 * Ends the process of a page that hangs, and returns whether it has: the engine would wait for ever for that page before it
 * shows the next one.
 */
export async function endIfStuck(page: ShellPage): Promise<boolean> {
  const { answeringPage } = page;
  if (!page.session || !answeringPage) return false;
  const limitMs = page.window?.isVisible() === false ? HIDDEN_BUSY_LIMIT_MS : BUSY_LIMIT_MS;
  // A page with an open dialog can't navigate, so the dialog is closed first. A page that opens another one hangs.
  page.endDialogs();
  do {
    if (await answeringPage.pulse.answersWithin(limitMs)) return false;
    // The page that was asked awaits its next document by now, and the engine has held the question back.
    if (answeringPage.isWaitingForDocument) return endIfStuck(page);
    page.endDialogs();
    // While another page shows a dialog, the whole process waits for the student.
  } while (page.isHeldByDialog);
  const whenGone = new Promise(resolve => page.once('process-gone', resolve));
  inBackground(page.endProcess());
  await within(whenGone, BUSY_LIMIT_MS);
  return true;
}

/** Starts a load, and repeats it when the engine has lost it because its network process crashed at that moment. */
async function startNavigation(
  session: EngineSession,
  params: { url: string; frameId: string },
): Promise<Protocol.Page.NavigateResponse> {
  let isUnderway = false;
  const stopListening = session.on('Fetch.requestPaused', ({ frameId, resourceType }) => {
    isUnderway ||= frameId === params.frameId && resourceType === 'Document';
  });
  try {
    for (let attempt = 1; ; attempt++) {
      const whenAnswered = session.send('Page.navigate', params);
      const waitForAnswer = () => within(whenAnswered, LOST_LIMIT_MS);
      // A busy browser is only late. Sent again, the load would replace newer ones, and while the page's process starts, it may
      // crash the whole browser.
      const response =
        (await waitForAnswer()) ?? (await session.send('Browser.getVersion').then(waitForAnswer));
      if (response || isUnderway || attempt === MAX_ATTEMPTS) return response ?? (await whenAnswered);
      whenAnswered.catch(() => {});
    }
  } finally {
    stopListening();
  }
}
