/**
 * `AbortSignal.timeout`, which older browsers lack. Undefined in those that can't cancel requests at all, and for 0,
 * which means no limit.
 */
export function createTimeoutSignal(milliseconds: number): AbortSignal | undefined {
  if (!milliseconds || typeof AbortController === 'undefined') return undefined;
  const controller = new AbortController();
  setTimeout(() => controller.abort(), milliseconds);
  return controller.signal;
}
