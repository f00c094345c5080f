/** Resolves to the result of `work`, or to null when it takes longer than `limit` milliseconds. */
export function within<T>(work: Promise<T>, limit: number): Promise<T | null> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(resolve, limit, null);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
