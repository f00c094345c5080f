interface Waiter<T> {
  resolve: (value: T) => void;
  reject: (error: Error) => void;
}

/**
 * An asynchronous queue: `next` takes the oldest value, or waits until one is added. Waiting calls are served in
 * order.
 */
export class AsyncQueue<T> {
  private readonly values: T[] = [];
  private readonly waiters: Waiter<T>[] = [];

  add(value: T): void {
    const firstWaiter = this.waiters.shift();
    if (firstWaiter) firstWaiter.resolve(value);
    else this.values.push(value);
  }

  next(): Promise<T> {
    if (this.values.length > 0) return Promise.resolve(this.values.shift()!);
    return new Promise((resolve, reject) => this.waiters.push({ resolve, reject }));
  }

  /** Rejects the waiting calls, and drops the values that nobody has taken yet. */
  reset(error: Error): void {
    this.values.length = 0;
    for (const { reject } of this.waiters.splice(0)) reject(error);
  }
}
