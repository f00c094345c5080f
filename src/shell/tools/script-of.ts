/**
 * The text of a script that calls a function in a page. The function can use nothing from around it but its arguments:
 * values, and other functions of which the same is true.
 */
export function scriptOf<Args extends unknown[]>(run: (...args: Args) => unknown, ...args: Args): string {
  const texts = args.map(arg => (typeof arg === 'function' ? arg : JSON.stringify(arg)));
  // The development runner wraps functions in calls of `__name`, which pages don't have.
  return `{ const __name = f => f; (${run})(${texts}); }`;
}
