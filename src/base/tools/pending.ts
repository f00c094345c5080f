/** A promise and its two ends. */
export interface Pending<T> {
  promise: Promise<T>;
  resolve(value: T | PromiseLike<T>): void;
  reject(error: Error): void;
}

export function pending<T = void>(): Pending<T> {
  let ends!: Omit<Pending<T>, 'promise'>;
  const promise = new Promise<T>((resolve, reject) => {
    ends = { resolve, reject };
  });
  // Whoever waits hears of a failure; not everyone waits.
  promise.catch(() => {});
  return { promise, ...ends };
}
