let lastMoment = 0;

/** The time in milliseconds, never the same twice in one page: calls in one millisecond still get their own answers. */
export function createUniqueMoment(): number {
  lastMoment = Math.max(Date.now(), lastMoment + 1);
  return lastMoment;
}
