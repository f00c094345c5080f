/** An outcome as [error, nothing] or [null, value]; never rejects. */
export async function to<T, E = Error>(work: Promise<T>): Promise<[E, undefined] | [null, T]> {
  try {
    return [null, await work];
  } catch (error) {
    return [error as E, undefined];
  }
}

export interface RetryOptions {
  maxAttempts: number;
  /** The wait before the next attempt, or a function that returns it for the number of the failed attempt. */
  delayMs?: number | ((failedAttempt: number) => number);
}

/** The first success, or the last failure. */
export async function retry<T>(work: (attempt: number) => Promise<T>, options: RetryOptions): Promise<T> {
  const { maxAttempts, delayMs = 0 } = options;
  for (let attempt = 1; ; attempt++) {
    try {
      return await work(attempt);
    } catch (error) {
      if (attempt >= maxAttempts) throw error;
      const waitMs = typeof delayMs === 'number' ? delayMs : delayMs(attempt);
      if (waitMs > 0) await new Promise(resolve => setTimeout(resolve, waitMs));
    }
  }
}
