/**
 * The value if it is a record, else an empty one. For values from the store, a page or the service, which can be
 * anything.
 */
export function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : {};
}

/** As `asRecord`, for a value that may still be JSON text. Throws when the text is no JSON. */
export function parseRecord(value: unknown): Record<string, unknown> {
  return asRecord(typeof value === 'string' ? JSON.parse(value) : value);
}

export function round(value: number, digits = 2): number {
  return Number(value.toFixed(digits));
}

/** Kilobytes as megabytes. */
export function kilobytesToMegabytes(kilobytes: number): number {
  return round(kilobytes / 1024);
}
