import { setTimeout as delay } from 'node:timers/promises';
import { APPInitLog } from './logger';

/** No single service may hold up the start or a sign-in for longer. Milliseconds. */
const LIMIT = 15_000;

/**
 * Begins the work at once and waits for it. A failure, or a silence longer than the limit, is logged and answered with
 * `otherwise`, so the caller's road goes on; late work ends by itself.
 */
export async function withinLimit<T>(
  name: string,
  work: () => T | Promise<T>,
  otherwise: T,
  limit = LIMIT,
): Promise<T> {
  const timer = new AbortController();
  try {
    return await Promise.race([work(), silence(limit, timer.signal)]);
  } catch (error) {
    APPInitLog.error(`${name}:`, error instanceof Error ? (error.stack ?? error.message) : error);
    return otherwise;
  } finally {
    timer.abort();
  }
}

async function silence(limit: number, signal: AbortSignal): Promise<never> {
  await delay(limit, undefined, { signal, ref: false });
  throw new Error(`no answer within ${limit} ms`);
}
