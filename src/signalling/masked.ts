const SECRETS = new Set(['connSign', 'token', 'secsign']);
const HIDDEN = '***';

/** A value as text for the log, without the signature that lets its bearer into the class. */
export function masked(value: unknown, connSign = ''): string {
  const text =
    typeof value === 'string'
      ? value
      : (JSON.stringify(value, (name, member) => (SECRETS.has(name) ? HIDDEN : member)) ?? String(value));
  const withoutOwn = connSign ? text.replaceAll(connSign, HIDDEN) : text;
  return withoutOwn.replace(/(secsign=)[^&"\s]*/g, `$1${HIDDEN}`);
}
