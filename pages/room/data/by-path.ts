/** The member at a dotted path; null where the way ends early. */
export function getByPath(record: unknown, path: unknown): unknown {
  if (record === undefined || record === null || typeof path !== 'string') return null;
  const [name = '', ...rest] = path.split('.');
  const member = (record as Record<string, unknown>)[name];
  if (member === undefined) return null;
  return rest.length > 0 ? getByPath(member, rest.join('.')) : member;
}
