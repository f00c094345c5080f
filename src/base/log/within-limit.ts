import { setTimeout as delay } from 'node:timers/promises';
import { APPInitLog } from './logger';

/** No single service may hold up the start or a sign-in for longer. */
const SERVICE_LIMIT_MS = 15_000;

/**
 * Starts the work and waits for it. If it fails or takes longer than the limit, this is logged and the result is
 * `fallback`, so that the caller can go on. Work that is late is not stopped.
 */
export async function withinLimit<T>(
  name: string,
  work: () => T | Promise<T>,
  fallback: T,
  limitMs = SERVICE_LIMIT_MS,
): Promise<T> {
  const timerController = new AbortController();
  try {
    return await Promise.race([work(), rejectAfter(limitMs, timerController.signal)]);
  } catch (error) {
    APPInitLog.error(`${name}:`, error instanceof Error ? (error.stack ?? error.message) : error);
    return fallback;
  } finally {
    timerController.abort();
  }
}

async function rejectAfter(limitMs: number, signal: AbortSignal): Promise<never> {
  await delay(limitMs, undefined, { signal, ref: false });
  throw new Error(`no answer within ${limitMs} ms`);
}
