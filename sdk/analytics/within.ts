/** Resolves to the promise's value, or to `fallback` if it exceeds the time limit. */
export function resolveWithin<T>(promise: Promise<T>, limitMs: number, fallback: T): Promise<T> {
  return Promise.race([promise, new Promise<T>(resolve => setTimeout(resolve, limitMs, fallback))]);
}
