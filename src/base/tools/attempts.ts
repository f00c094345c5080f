/** An outcome as [error, nothing] or [null, value]; never rejects. */
export async function to<T, E = Error>(work: Promise<T>): Promise<[E, undefined] | [null, T]> {
  try {
    return [null, await work];
  } catch (error) {
    return [error as E, undefined];
  }
}

export interface RetryOptions {
  attempts: number;
  /** Milliseconds before the next attempt, or a function that returns them for the number of the failed attempt. */
  delay?: number | ((failedAttempt: number) => number);
}

/** The first success, or the last failure. */
export async function retry<T>(work: (attempt: number) => Promise<T>, options: RetryOptions): Promise<T> {
  const { attempts, delay = 0 } = options;
  for (let attempt = 1; ; attempt++) {
    try {
      return await work(attempt);
    } catch (error) {
      if (attempt >= attempts) throw error;
      const waitMs = typeof delay === 'number' ? delay : delay(attempt);
      if (waitMs > 0) await new Promise(resolve => setTimeout(resolve, waitMs));
    }
  }
}
