/** Compares an answer with what is expected. Plain values must be equal; a `Matcher` stands for a value that can vary. */

export interface Matcher {
  /** Shown beside the answer. */
  readonly name: string;
  fits(value: unknown): boolean;
}

const createMatcher = (name: string, fits: (value: unknown) => boolean): Matcher => ({ name, fits });

export const some = {
  text: createMatcher('文本', value => typeof value === 'string' && value !== ''),
  number: createMatcher('数字', value => typeof value === 'number' && Number.isFinite(value)),
  flag: createMatcher('是/否', value => typeof value === 'boolean'),
  record: createMatcher(
    '记录',
    value => typeof value === 'object' && value !== null && !Array.isArray(value),
  ),
  list: createMatcher('列表', value => Array.isArray(value)),
  map: createMatcher('映射', value => value instanceof Map && value.size > 0),
  bytes: createMatcher('字节', value => value instanceof Uint8Array && value.length > 0),
  value: createMatcher('任意值', () => true),
};

/** What is expected of an answer, in the answer's own form. Any value in it can be replaced by a `Matcher`. */
export type Expected<Answer> =
  | Matcher
  | (Answer extends (infer Item)[]
      ? Expected<Item>[]
      : Answer extends object
        ? { [Member in keyof Answer]?: Expected<Answer[Member]> }
        : Answer);

const isMatcher = (value: unknown): value is Matcher => typeof (value as Matcher | null)?.fits === 'function';
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

/**
 * Returns the first place where the answer differs, such as "data.name", or undefined if it fits. A member that isn't
 * expected is a difference, too.
 */
export function differenceOf(expected: unknown, answer: unknown, path = ''): string | undefined {
  if (isMatcher(expected)) return expected.fits(answer) ? undefined : path || '·';
  if (!isRecord(expected) || !isRecord(answer)) return Object.is(expected, answer) ? undefined : path || '·';
  const members = new Set([...Object.keys(expected), ...Object.keys(answer)]);
  for (const member of members) {
    const memberPath = path ? `${path}.${member}` : member;
    const difference = differenceOf(expected[member], answer[member], memberPath);
    if (difference) return difference;
  }
  return undefined;
}

/** The value as text for the page's table. */
export function textOf(value: unknown): string {
  if (value instanceof Uint8Array) return `‹${value.length} 字节›`;
  const text = JSON.stringify(value, (_, member) => (isMatcher(member) ? `‹${member.name}›` : member));
  return `${text}`.replace(/"(‹[^"›]+›)"/g, '$1');
}
