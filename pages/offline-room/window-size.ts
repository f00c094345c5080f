/**
 * Calls `onChange` when the window gets another size, and only once. While the page loads, its window is brought to its full
 * size; a resize event that comes late for this is ignored.
 */
export function watchWindowSize(onChange: () => void): void {
  let lastSize = size();
  let hasReported = false;
  addEventListener('resize', () => {
    const currentSize = size();
    console.log('[room]: 监听到 resize', lastSize, currentSize);
    if (currentSize === lastSize || hasReported) return;
    lastSize = currentSize;
    hasReported = true;
    onChange();
  });
}

const size = () => `${innerWidth}x${innerHeight}`;
