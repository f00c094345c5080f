/** A promise that is settled from outside. */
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
  // A failure that nobody awaits is no error (no unhandled rejection).
  promise.catch(() => {});
  return { promise, ...ends };
}
