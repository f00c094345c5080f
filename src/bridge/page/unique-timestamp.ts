let lastTimestamp = 0;

/** The time in milliseconds, never the same twice in one page: calls in one millisecond still get their own answers. */
export function createUniqueTimestamp(): number {
  lastTimestamp = Math.max(Date.now(), lastTimestamp + 1);
  return lastTimestamp;
}
