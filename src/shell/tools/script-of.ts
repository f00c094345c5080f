/**
 * The text of a script that calls a function in a page. The function can use nothing from around it but its arguments:
 * values, and other functions of which the same is true.
 */
export function scriptOf<Given extends unknown[]>(
  run: (...given: Given) => unknown,
  ...given: Given
): string {
  const texts = given.map(one => (typeof one === 'function' ? one : JSON.stringify(one)));
  // The development runner wraps functions in calls of `__name`, which pages don't have.
  return `{ const __name = f => f; (${run})(${texts}); }`;
}
