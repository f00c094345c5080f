/** One line for all values, as texts that stay readable in the client's log. */
export function consoleLine(...values: unknown[]): void {
  try {
    console.log(values.map(value => `${JSON.stringify(value)}, `).join(''));
  } catch (error) {
    console.log(error);
  }
}
