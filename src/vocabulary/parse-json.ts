/**
 * Parses JSON text. If the text isn't valid JSON, returns `fallback` and passes the error to `onError`. The result has
 * the type that the caller expects, but nothing checks it.
 */
export function parseJson<Value>(
  text: unknown,
  fallback: NoInfer<Value>,
  onError?: (error: unknown) => void,
): Value {
  try {
    return JSON.parse(String(text));
  } catch (error) {
    onError?.(error);
    return fallback;
  }
}
