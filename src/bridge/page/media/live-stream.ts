/** Receives a live stream until the page stops it: connects again after a break, or if the stream hasn't begun yet. */

/** The media server of a class, as all players of a page know it. */
export interface MediaServer {
  /** The address that those of streams are relative to. */
  baseAddress: string;
  /** The page may renew it while it watches. */
  token: string;
  /** When a stream was lost or refused last. */
  failedAt: number;
}

export interface Loss {
  /** The server's HTTP status, or the browser's error code for a playlist; -1 if nothing came, or the connection was lost. */
  code: number;
  reason: string;
  /** Seconds for which the server doesn't want to be asked again. */
  retryAfterSeconds: number;
}

export interface SessionEvents {
  /** Sound or pictures have arrived. More of them may come into the same stream later. */
  onBegun(stream: MediaStream): void;
  /** Comes once at most, and never after `close`. */
  onLost(loss: Loss): void;
}

/** One attempt to receive the stream. */
export interface Session {
  /** Seconds for which the stream has played. */
  readonly secondsPlayed: number;
  close(): void;
}

export interface LiveStreamEvents {
  /** Sound or pictures have arrived. */
  onBegun(stream: MediaStream): void;
  /** The stream has broken off, or hasn't begun yet. It is requested again. */
  onInterrupted(loss: Loss): void;
  /** The server refuses the stream for good. It isn't requested again. */
  onRefused(loss: Loss): void;
}

/** Seconds between two requests, on average. Each wait is `WAIT_GROWTH` times as long as the one before. */
const SHORTEST_WAIT_SECONDS = 1;
const MAX_WAIT_SECONDS = 8;
const WAIT_GROWTH = 1.3;
/** A longer "Retry-After" is shortened to this. */
const MAX_RETRY_AFTER_SECONDS = 60;
/** Seconds of playing after which the waits begin with the shortest one again. */
const STABLE_AFTER_SECONDS = 10;
/** HTTP statuses after which another request may succeed: not there yet, too slow, too early, too often. */
const TEMPORARY_STATUSES = new Set([404, 408, 409, 425, 429]);

export class LiveStream {
  private session: Session | undefined;
  private waitSeconds = SHORTEST_WAIT_SECONDS;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly openSession: (events: SessionEvents) => Session,
    private readonly server: MediaServer,
    private readonly events: LiveStreamEvents,
  ) {
    addEventListener('online', this.connect);
    // Some pages ask again as soon as they are told of a failure. That must not keep the server busy.
    if (Date.now() - server.failedAt < SHORTEST_WAIT_SECONDS * 1000) this.connectLater();
    else this.connect();
  }

  /** Also called when the computer is in a network again. It may be another one, so the old connection is of no use. */
  private readonly connect = (): void => {
    clearTimeout(this.timer);
    this.session?.close();
    try {
      const session = this.openSession({
        onBegun: this.events.onBegun,
        onLost: loss => this.handleLoss(loss, session.secondsPlayed),
      });
      this.session = session;
    } catch (error) {
      // The browser allows 500 connections, and counts closed ones until it has cleared them away.
      this.handleLoss({ code: -1, reason: (error as Error).message, retryAfterSeconds: 0 }, 0);
    }
  };

  /** Waits for a random time: a class that loses its teacher would otherwise overload the server by returning at once. */
  private connectLater(retryAfterSeconds = 0): void {
    const delaySeconds =
      this.waitSeconds * (0.5 + Math.random()) + Math.min(retryAfterSeconds, MAX_RETRY_AFTER_SECONDS);
    this.timer = setTimeout(this.connect, delaySeconds * 1000);
    this.waitSeconds = Math.min(WAIT_GROWTH * this.waitSeconds, MAX_WAIT_SECONDS);
  }

  private handleLoss(loss: Loss, secondsPlayed: number): void {
    const { code } = loss;
    this.session = undefined;
    this.server.failedAt = Date.now();
    if (code >= 400 && code < 500 && !TEMPORARY_STATUSES.has(code)) {
      this.close();
      this.events.onRefused(loss);
      return;
    }
    if (secondsPlayed > STABLE_AFTER_SECONDS) this.waitSeconds = SHORTEST_WAIT_SECONDS;
    this.connectLater(loss.retryAfterSeconds);
    this.events.onInterrupted(loss);
  }

  close(): void {
    removeEventListener('online', this.connect);
    clearTimeout(this.timer);
    this.session?.close();
  }
}
