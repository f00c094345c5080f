/** The member at a dotted path; null if there is none. */
export function getByPath(record: unknown, path: unknown): unknown {
  if (record === undefined || record === null || typeof path !== 'string') return null;
  const [name = '', ...remainingNames] = path.split('.');
  const member = (record as Record<string, unknown>)[name];
  if (member === undefined) return null;
  return remainingNames.length > 0 ? getByPath(member, remainingNames.join('.')) : member;
}
