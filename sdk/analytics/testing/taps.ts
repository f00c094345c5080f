/** The longest time between two quick touches. Milliseconds. */
const BETWEEN = 200;

/** Calls `handler` after more than four quick touches. */
export function onQuickTaps(handler: () => void): void {
  let count = 0;
  let last = Number.NEGATIVE_INFINITY;
  let end: ReturnType<typeof setTimeout> | undefined;
  addEventListener('touchstart', ({ timeStamp }) => {
    count = timeStamp - last < BETWEEN ? count + 1 : 1;
    last = timeStamp;
    clearTimeout(end);
    end = setTimeout(() => {
      if (count > 4) handler();
      count = 0;
    }, BETWEEN + 10);
  });
}
