/** `Object.fromEntries`, which web views of older phones lack. */
export function recordOf<Value>(entries: Iterable<readonly [string, Value]>): Record<string, Value> {
  const record: Record<string, Value> = {};
  for (const [name, value] of entries) record[name] = value;
  return record;
}
