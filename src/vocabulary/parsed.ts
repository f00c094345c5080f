/**
 * Parses JSON text. If the text isn't valid JSON, returns `otherwise` and passes the error to `tell`. The result has
 * the type that the caller expects, but nothing checks it.
 */
export function parsed<Value>(
  text: unknown,
  otherwise: NoInfer<Value>,
  tell?: (error: unknown) => void,
): Value {
  try {
    return JSON.parse(String(text));
  } catch (error) {
    tell?.(error);
    return otherwise;
  }
}
