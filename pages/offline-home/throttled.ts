/** Runs the action at most once in the interval (ms). Presses in between are dropped. */
export function throttled(interval: number, action: () => void): () => void {
  let ranAt = Number.NEGATIVE_INFINITY;
  return () => {
    if (performance.now() - ranAt < interval) return console.log(`again after ${interval / 1000} s`);
    ranAt = performance.now();
    action();
  };
}
