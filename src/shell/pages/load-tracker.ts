import { ShellError } from '../tools/errors';
import type { LoadFailure } from '../types';
import { describeError } from './engine-errors';

export interface LoadListener {
  onStarted(): void;
  onCommitted(url: string): void;
  onDomReady(): void;
  onFinished(): void;
  onFailed(failure: LoadFailure): void;
  onStopped(): void;
}

interface Waiter<T = void> {
  resolve: (result: T) => void;
  reject: (error: ShellError) => void;
}

/** A document on its way, not yet shown. */
interface NextDocument {
  readonly id: string;
  readonly url: string;
  /** Whether it is the shown one, loaded anew. */
  readonly isReload: boolean;
  /** Its request has left: by then all nested frames have agreed that the page may be left. */
  isRequested: boolean;
  /** Set if the engine reports events of the document before it announces it. */
  progress?: 'dom-ready' | 'loaded';
}

interface ShownDocument {
  readonly id: string;
  readonly url: string;
  /** The engine shows a page of its own, because the load has failed. */
  readonly isErrorPage: boolean;
  /** Readable: only pictures are missing. */
  stage: 'arriving' | 'readable' | 'complete';
}

const ABORTED = 'net::ERR_ABORTED';

/**
 * Follows the documents of a page's main frame. The engine names each load; events of an old document may still arrive
 * when the next one is on its way.
 */
export class LoadTracker {
  nextDocument: NextDocument | null = null;
  shownDocument: ShownDocument = { id: '', url: '', isErrorPage: false, stage: 'complete' };
  private isStartAnnounced = false;
  /** How the last loads ended: a load may be over before `whenLoaded` is called. */
  private readonly outcomes = new Map<string, ShellError | null>();
  private readonly waiters = new Map<string, Waiter[]>();
  private lastFailure = { id: '', text: '' };
  private readonly startWaiters: Waiter<string>[] = [];

  constructor(private readonly listener: LoadListener) {}

  get latestDocument(): NextDocument | ShownDocument {
    return this.nextDocument ?? this.shownDocument;
  }

  /** The id of the load that hasn't ended. */
  get openLoadId(): string | null {
    return this.nextDocument || !this.isShownLoaded ? this.latestDocument.id : null;
  }

  private get isShownLoaded(): boolean {
    return this.shownDocument.stage === 'complete';
  }

  handleStart(id: string, url: string, isReload = false): void {
    if (this.nextDocument?.id === id || this.shownDocument.id === id) return;
    if (this.nextDocument) this.fail(this.nextDocument.id, ABORTED, this.nextDocument.url);
    this.nextDocument = { id, url, isReload, isRequested: false };
    for (const { resolve } of this.startWaiters.splice(0)) resolve(id);
    this.announceStart();
  }

  /** The id of the next load, for loads that the engine starts without naming them. */
  whenNextStarts(): Promise<string> {
    return new Promise((resolve, reject) => this.startWaiters.push({ resolve, reject }));
  }

  handleRequest(id: string): void {
    if (this.nextDocument?.id === id) this.nextDocument.isRequested = true;
  }

  handleCommit(id: string, url: string, failedUrl?: string): void {
    if (!this.isShownLoaded) this.fail(this.shownDocument.id, ABORTED, url);
    const progress = this.nextDocument?.id === id && this.nextDocument.progress;
    if (this.nextDocument?.id === id) this.nextDocument = null;
    this.shownDocument = { id, url, isErrorPage: failedUrl !== undefined, stage: 'arriving' };
    this.announceStart();
    this.listener.onCommitted(failedUrl ?? url);
    // The engine shows an error page of its own. That this page loads doesn't make the load a success.
    if (failedUrl !== undefined) this.fail(id, 'net::ERR_FAILED', failedUrl);
    if (progress) this.handleDomReady(id);
    if (progress === 'loaded') this.handleFinish(id);
  }

  handleDomReady(id: string): void {
    if (id === this.shownDocument.id) this.listener.onDomReady();
    else if (this.nextDocument?.id === id) this.nextDocument.progress = 'dom-ready';
  }

  handleFinish(id: string): void {
    if (this.nextDocument?.id === id) this.nextDocument.progress = 'loaded';
    if (id !== this.shownDocument.id || this.isShownLoaded) return;
    this.shownDocument.stage = 'complete';
    if (!this.outcomes.has(id)) {
      this.settle(id, null);
      this.listener.onFinished();
    }
    this.announceStopIfDone();
  }

  /** `text` is the engine's: "net::ERR_...". */
  fail(id: string, text: string, url: string): void {
    if (this.nextDocument?.id === id && text === ABORTED) this.nextDocument = null;
    if (id === this.shownDocument.id && text === ABORTED) this.shownDocument.stage = 'complete';
    if (!this.outcomes.has(id)) {
      const { description, code } = describeError(text);
      this.settle(
        id,
        new ShellError('load-failed', `${description} (${code}) loading '${url}'`, { code, url }),
      );
      this.listener.onFailed({ code, description, url, isMainFrame: true });
    }
    this.announceStopIfDone();
  }

  /** Matters only if it is the request for the next document, or for the one that is shown and hasn't arrived whole. */
  handleRequestFailure(id: string, text: string): void {
    this.lastFailure = { id, text };
    if (this.nextDocument?.id === id && text) this.fail(id, text, this.nextDocument.url);
    if (this.shownDocument.id !== id || this.isShownLoaded || !text) return;
    this.shownDocument.stage = 'complete';
    this.fail(id, text, this.shownDocument.url);
  }

  /** The error text of a nested frame's document, whose request has failed a moment ago. */
  errorTextOf(id: string): string {
    return this.lastFailure.id === id && this.lastFailure.text ? this.lastFailure.text : 'net::ERR_FAILED';
  }

  /** The frame has stopped. */
  handleStop(): void {
    // The engine announces the document late. `handleCommit` follows, and ends this load.
    if (this.nextDocument?.progress) this.nextDocument.progress = 'loaded';
    // Without a new document: a download, an empty answer, a stopped load.
    else if (this.nextDocument) this.fail(this.nextDocument.id, ABORTED, this.nextDocument.url);
    // The engine doesn't tell that a document is complete if that has begun a download while it was loading.
    else this.handleFinish(this.shownDocument.id);
  }

  /** Settles as the load does. */
  whenLoaded(id: string): Promise<void> {
    const error = this.outcomes.get(id);
    if (error !== undefined) return error ? Promise.reject(error) : Promise.resolve();
    return new Promise((resolve, reject) => {
      this.waiters.set(id, [...(this.waiters.get(id) ?? []), { resolve, reject }]);
    });
  }

  /** The page or its process has gone. */
  abandon(error: ShellError): void {
    for (const { reject } of this.startWaiters.splice(0)) reject(error);
    for (const id of [...this.waiters.keys()]) this.settle(id, error);
    this.nextDocument = null;
    this.shownDocument.stage = 'complete';
    this.announceStopIfDone();
  }

  private announceStart(): void {
    if (this.isStartAnnounced) return;
    this.isStartAnnounced = true;
    this.listener.onStarted();
  }

  private announceStopIfDone(): void {
    if (this.openLoadId || !this.isStartAnnounced) return;
    this.isStartAnnounced = false;
    this.listener.onStopped();
  }

  private settle(id: string, error: ShellError | null): void {
    this.outcomes.set(id, error);
    if (this.outcomes.size > 20) this.outcomes.delete(this.outcomes.keys().next().value!);
    for (const { resolve, reject } of this.waiters.get(id) ?? []) error ? reject(error) : resolve();
    this.waiters.delete(id);
  }
}
