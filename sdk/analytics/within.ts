/** Resolves to the promise's answer, or to `otherwise` if it exceeds the time limit. */
export function within<T>(answer: Promise<T>, limitMs: number, otherwise: T): Promise<T> {
  return Promise.race([answer, new Promise<T>(resolve => setTimeout(resolve, limitMs, otherwise))]);
}
