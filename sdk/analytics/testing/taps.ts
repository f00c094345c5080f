const MAX_TOUCH_INTERVAL_MS = 200;

/** Calls `handler` after more than four quick touches. */
export function onQuickTaps(handler: () => void): void {
  let count = 0;
  let lastTouch = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  addEventListener('touchstart', ({ timeStamp }) => {
    count = timeStamp - lastTouch < MAX_TOUCH_INTERVAL_MS ? count + 1 : 1;
    lastTouch = timeStamp;
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (count > 4) handler();
      count = 0;
    }, MAX_TOUCH_INTERVAL_MS + 10);
  });
}
