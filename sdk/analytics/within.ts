/** What the promise answers, or `otherwise` when it takes longer than `limit` milliseconds. */
export function within<T>(answer: Promise<T>, limit: number, otherwise: T): Promise<T> {
  return Promise.race([answer, new Promise<T>(resolve => setTimeout(resolve, limit, otherwise))]);
}
