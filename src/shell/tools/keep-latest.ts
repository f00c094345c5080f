const MAX_ENTRIES = 5000;

/**
 * Keeps what is known of a request, by its id. The engine doesn't report the end of every request, so when there are too many
 * entries, the oldest is forgotten.
 */
export function keepLatest<Value>(map: Map<string, Value>, id: string, value: Value): void {
  map.set(id, value);
  if (map.size > MAX_ENTRIES) map.delete(map.keys().next().value!);
}
