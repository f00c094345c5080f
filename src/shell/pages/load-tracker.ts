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

const ABORTED = 'net::ERR_ABORTED';

/**
 * Follows the documents of a page's main frame. The engine names each load; events of an old document may still arrive
 * when the next one is on its way.
 */
export class LoadTracker {
  /** On its way, not yet shown. `progress` is set if the engine reports events of the document before it announces it. */
  private nextDocument: { id: string; url: string; progress?: 'dom-ready' | 'loaded' } | null = null;
  private shownId = '';
  private shownUrl = '';
  private isShownLoaded = true;
  private isStartAnnounced = false;
  /** How the last loads ended, since `whenLoaded` may be called only after the end. */
  private readonly outcomes = new Map<string, ShellError | null>();
  private readonly waiters = new Map<string, Waiter[]>();
  private lastFailure = { id: '', text: '' };
  private readonly startWaiters: Waiter<string>[] = [];

  constructor(private readonly listener: LoadListener) {}

  get isLoading(): boolean {
    return this.openLoadId !== null;
  }

  /** The id of the load that hasn't ended. */
  get openLoadId(): string | null {
    if (this.nextDocument) return this.nextDocument.id;
    return this.isShownLoaded ? null : this.shownId;
  }

  /** True while the engine holds messages to the frame back. */
  get isWaitingForDocument(): boolean {
    return this.nextDocument !== null;
  }

  handleStart(id: string, url: string): void {
    if (this.nextDocument?.id === id || this.shownId === id) return;
    if (this.nextDocument) this.fail(this.nextDocument.id, ABORTED, this.nextDocument.url);
    this.nextDocument = { id, url };
    for (const { resolve } of this.startWaiters.splice(0)) resolve(id);
    this.announceStart();
  }

  /** The id of the next load, for loads that the engine starts without naming them. */
  whenNextStarts(): Promise<string> {
    return new Promise((resolve, reject) => this.startWaiters.push({ resolve, reject }));
  }

  handleCommit(id: string, url: string, failedUrl?: string): void {
    if (!this.isShownLoaded && this.shownId) this.fail(this.shownId, ABORTED, url);
    const progress = this.nextDocument?.id === id && this.nextDocument.progress;
    if (this.nextDocument?.id === id) this.nextDocument = null;
    this.shownId = id;
    this.shownUrl = url;
    this.isShownLoaded = false;
    this.announceStart();
    this.listener.onCommitted(failedUrl ?? url);
    // The engine shows an error page of its own. That this page loads doesn't make the load a success.
    if (failedUrl !== undefined) this.fail(id, 'net::ERR_FAILED', failedUrl);
    if (progress) this.handleDomReady(id);
    if (progress === 'loaded') this.handleFinish(id);
  }

  handleDomReady(id: string): void {
    if (id === this.shownId) this.listener.onDomReady();
    else if (this.nextDocument?.id === id) this.nextDocument.progress = 'dom-ready';
  }

  handleFinish(id: string): void {
    if (this.nextDocument?.id === id) this.nextDocument.progress = 'loaded';
    if (id !== this.shownId || this.isShownLoaded) return;
    this.isShownLoaded = true;
    if (!this.outcomes.has(id)) {
      this.settle(id, null);
      this.listener.onFinished();
    }
    this.announceStopIfDone();
  }

  /** `text` is the engine's: "net::ERR_...". */
  fail(id: string, text: string, url: string): void {
    if (this.nextDocument?.id === id && text === ABORTED) this.nextDocument = null;
    if (id === this.shownId && text === ABORTED) this.isShownLoaded = true;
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
    if (this.shownId !== id || this.isShownLoaded || !text) return;
    this.isShownLoaded = true;
    this.fail(id, text, this.shownUrl);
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
    else this.handleFinish(this.shownId);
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
    this.isShownLoaded = true;
    this.announceStopIfDone();
  }

  private announceStart(): void {
    if (this.isStartAnnounced) return;
    this.isStartAnnounced = true;
    this.listener.onStarted();
  }

  private announceStopIfDone(): void {
    if (this.isLoading || !this.isStartAnnounced) return;
    this.isStartAnnounced = false;
    this.listener.onStopped();
  }

  private settle(id: string, error: ShellError | null): void {
    this.outcomes.set(id, error);
    if (this.outcomes.size > 4) this.outcomes.delete(this.outcomes.keys().next().value!);
    for (const { resolve, reject } of this.waiters.get(id) ?? []) error ? reject(error) : resolve();
    this.waiters.delete(id);
  }
}
