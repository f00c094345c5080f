/**
 * What JSON text says; `otherwise` for any other text, of which `tell` hears the error. The type is what the caller
 * expects: nothing checks it.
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
