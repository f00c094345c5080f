/** If a timer is late by more than this, the computer has slept, or was busy for long. */
export const SLEEP_GAP_MS = 2000;

/**
 * Resolves to the result of `work`, or to null when it takes longer than `limitMs`. The time begins anew when the
 * computer wakes up.
 */
export function within<T>(work: Promise<T>, limitMs: number): Promise<T | null> {
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout>;
    const startTimer = () => {
      const end = performance.now() + limitMs;
      timer = setTimeout(
        () => (performance.now() > end + SLEEP_GAP_MS ? startTimer() : resolve(null)),
        limitMs,
      );
    };
    startTimer();
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
