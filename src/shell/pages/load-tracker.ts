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
  /** On its way, not yet shown. `reached` is set if the engine has begun to tell of the document before announcing it. */
  private next: { id: string; url: string; reached?: 'dom-ready' | 'loaded' } | null = null;
  private shown = '';
  private shownUrl = '';
  private isShownLoaded = true;
  private isAnnounced = false;
  /** How the last loads ended, since `outcome` may be called only after the end. */
  private readonly outcomes = new Map<string, ShellError | null>();
  private readonly waiters = new Map<string, Waiter[]>();
  private lastReason = { id: '', text: '' };
  private readonly startWaiters: Waiter<string>[] = [];

  constructor(private readonly listener: LoadListener) {}

  get isLoading(): boolean {
    return this.openLoad !== null;
  }

  /** The id of the load that hasn't ended. */
  get openLoad(): string | null {
    if (this.next) return this.next.id;
    return this.isShownLoaded ? null : this.shown;
  }

  /** True while the engine holds messages to the frame back. */
  get isWaitingForDocument(): boolean {
    return this.next !== null;
  }

  started(id: string, url: string): void {
    if (this.next?.id === id || this.shown === id) return;
    if (this.next) this.fail(this.next.id, ABORTED, this.next.url);
    this.next = { id, url };
    for (const { resolve } of this.startWaiters.splice(0)) resolve(id);
    this.announce();
  }

  /** The id of the next load, for loads that the engine starts without naming them. */
  nextStart(): Promise<string> {
    return new Promise((resolve, reject) => this.startWaiters.push({ resolve, reject }));
  }

  committed(id: string, url: string, failedUrl?: string): void {
    if (!this.isShownLoaded && this.shown) this.fail(this.shown, ABORTED, url);
    const reached = this.next?.id === id && this.next.reached;
    if (this.next?.id === id) this.next = null;
    this.shown = id;
    this.shownUrl = url;
    this.isShownLoaded = false;
    this.announce();
    this.listener.onCommitted(failedUrl ?? url);
    // The engine shows an error page of its own. That this page loads doesn't make the load a success.
    if (failedUrl !== undefined) this.fail(id, 'net::ERR_FAILED', failedUrl);
    if (reached) this.domReady(id);
    if (reached === 'loaded') this.finished(id);
  }

  domReady(id: string): void {
    if (id === this.shown) this.listener.onDomReady();
    else if (this.next?.id === id) this.next.reached = 'dom-ready';
  }

  finished(id: string): void {
    if (this.next?.id === id) this.next.reached = 'loaded';
    if (id !== this.shown || this.isShownLoaded) return;
    this.isShownLoaded = true;
    if (!this.outcomes.has(id)) {
      this.settle(id, null);
      this.listener.onFinished();
    }
    this.checkStopped();
  }

  /** `text` is the engine's: "net::ERR_...". */
  fail(id: string, text: string, url: string): void {
    if (this.next?.id === id && text === ABORTED) this.next = null;
    if (id === this.shown && text === ABORTED) this.isShownLoaded = true;
    if (!this.outcomes.has(id)) {
      const { description, code } = describeError(text);
      this.settle(
        id,
        new ShellError('load-failed', `${description} (${code}) loading '${url}'`, { code, url }),
      );
      this.listener.onFailed({ code, description, url, isMainFrame: true });
    }
    this.checkStopped();
  }

  /** A request failed; of interest when it is the one for the next document, or for the rest of the one that is shown. */
  failedRequest(id: string, text: string): void {
    this.lastReason = { id, text };
    if (this.next?.id === id && text) this.fail(id, text, this.next.url);
    if (this.shown !== id || this.isShownLoaded || !text) return;
    this.isShownLoaded = true;
    this.fail(id, text, this.shownUrl);
  }

  /** The error text of a nested frame's document, whose request has failed a moment ago. */
  reasonOf(id: string): string {
    return this.lastReason.id === id && this.lastReason.text ? this.lastReason.text : 'net::ERR_FAILED';
  }

  /** The frame has stopped. */
  stopped(): void {
    // The engine announces the document late. `committed` follows, and ends this load.
    if (this.next?.reached) this.next.reached = 'loaded';
    // Without a new document: a download, an empty answer, a stopped load.
    else if (this.next) this.fail(this.next.id, ABORTED, this.next.url);
    // The engine doesn't tell that a document is complete if that has begun a download while it was loading.
    else this.finished(this.shown);
  }

  /** Settles as the load does. */
  outcome(id: string): Promise<void> {
    const known = this.outcomes.get(id);
    if (known !== undefined) return known ? Promise.reject(known) : Promise.resolve();
    return new Promise((resolve, reject) => {
      this.waiters.set(id, [...(this.waiters.get(id) ?? []), { resolve, reject }]);
    });
  }

  /** The page or its process has gone. */
  abandon(error: ShellError): void {
    for (const { reject } of this.startWaiters.splice(0)) reject(error);
    for (const id of [...this.waiters.keys()]) this.settle(id, error);
    this.next = null;
    this.isShownLoaded = true;
    this.checkStopped();
  }

  private announce(): void {
    if (this.isAnnounced) return;
    this.isAnnounced = true;
    this.listener.onStarted();
  }

  private checkStopped(): void {
    if (this.isLoading || !this.isAnnounced) return;
    this.isAnnounced = false;
    this.listener.onStopped();
  }

  private settle(id: string, error: ShellError | null): void {
    this.outcomes.set(id, error);
    if (this.outcomes.size > 4) this.outcomes.delete(this.outcomes.keys().next().value!);
    for (const { resolve, reject } of this.waiters.get(id) ?? []) error ? reject(error) : resolve();
    this.waiters.delete(id);
  }
}
