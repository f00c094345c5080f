let last = 0;

/** The time in milliseconds, never the same twice in one page: two calls of one moment keep their own answers. */
export function uniqueMoment(): number {
  last = Math.max(Date.now(), last + 1);
  return last;
}
