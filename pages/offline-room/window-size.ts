/**
 * Calls `tell` when the window gets another size, and only once. While the page loads, its window is brought to its full
 * size; a resize event that comes late for this is ignored.
 */
export function watchWindowSize(tell: () => void): void {
  let known = size();
  let isTold = false;
  addEventListener('resize', () => {
    const now = size();
    console.log('[room]: 监听到 resize', known, now);
    if (now === known || isTold) return;
    known = now;
    isTold = true;
    tell();
  });
}

const size = () => `${innerWidth}x${innerHeight}`;
