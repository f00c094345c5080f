/**
 * Calls `onChange` when the window gets another size, and only once. While the page loads, its window is brought to its full
 * size; a resize event that comes late for this is ignored.
 */
export function watchWindowSize(onChange: () => void): void {
  let lastSize = readSize();
  let hasReported = false;
  addEventListener('resize', () => {
    const currentSize = readSize();
    console.log('[room]: 监听到 resize', lastSize, currentSize);
    if (currentSize === lastSize || hasReported) return;
    lastSize = currentSize;
    hasReported = true;
    onChange();
  });
}

const readSize = () => `${innerWidth}x${innerHeight}`;
