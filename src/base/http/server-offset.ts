import { appState, STATE } from '../store/state-hub';

const SYNC_INTERVAL_MS = 60_000;

/**
 * When an answer was sent, by its headers. One from a cache has been there for `age` seconds. Some caches leave its
 * original date, others write the current one, so the time that is nearer to our clock counts.
 */
export function dateOf({ date, age }: Record<string, string>): string | undefined {
  if (!date || !age) return date;
  const now = Date.now();
  const headerTime = Date.parse(date);
  const adjustedTime = headerTime + Number(age) * 1000;
  return Math.abs(adjustedTime - now) < Math.abs(headerTime - now)
    ? new Date(adjustedTime).toUTCString()
    : date;
}

/** Stores how far the service's clock is from ours, by the answers' Date headers, once a minute at most. */
export class ServerOffset {
  private lastSyncTime = 0;

  constructor(
    private readonly storeOffset = (offset: number) => appState.setState(STATE.APP.SERVER_DIFF_TIME, offset),
  ) {}

  /** `date`: the header's text. */
  _syncServerTime(date?: string): void {
    const serverTime = Date.parse(date ?? '');
    if (!Number.isNaN(serverTime)) this.syncTime(Date.now() - serverTime);
  }

  /** `diffMs`: our time minus the server's. */
  syncTime(diffMs: number): void {
    const now = Date.now();
    const elapsedMs = now - this.lastSyncTime;
    // Negative after the clock has been set back, which makes the old offset worthless.
    if (elapsedMs >= 0 && elapsedMs < SYNC_INTERVAL_MS) return;
    this.lastSyncTime = now;
    this.storeOffset(0 - diffMs);
  }
}

export const serverOffset = new ServerOffset();
