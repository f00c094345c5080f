import { recordOf } from '../native/record-of';

export type Query = Record<string, string | string[]>;

/**
 * A key that occurs several times gets a list of its values. If the address has several "?", later parts override
 * earlier ones.
 */
export function queryToJson(
  url = location.href.replace(location.hash, ''),
  { shouldDecode = true } = {},
): Query {
  const read = (text: string) => {
    const found = new Map<string, string | string[]>();
    for (const [name, value] of text.split('&').map(pair => pair.split('='))) {
      if (value === undefined) continue;
      const key = name!.trim();
      const plain = shouldDecode ? decoded(value) : value;
      const before = found.get(key);
      found.set(key, before === undefined ? plain : ([] as string[]).concat(before, plain));
    }
    return recordOf(found);
  };
  return Object.assign({}, ...url.split('?').map(read));
}

function decoded(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return value;
  }
}
