const HIDDEN = '$1***';
/** Also in records that travel as text within others, where quotes are escaped. */
const AS_MEMBER = /((?:connSign|secsign|token)\\*"\s*:\s*\\*")[^"\\]*/g;
const IN_ADDRESS = /(secsign=)[^&"\\\s]*/g;

/** A value as text for the log, without the signature that lets its bearer into the class. */
export function masked(value: unknown): string {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
  return text.replace(AS_MEMBER, HIDDEN).replace(IN_ADDRESS, HIDDEN);
}
