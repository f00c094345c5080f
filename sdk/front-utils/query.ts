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
  const parse = (text: string) => {
    const values = new Map<string, string | string[]>();
    for (const [name, value] of text.split('&').map(pair => pair.split('='))) {
      if (value === undefined) continue;
      const key = name!.trim();
      const decodedValue = shouldDecode ? decode(value) : value;
      const earlier = values.get(key);
      values.set(key, earlier === undefined ? decodedValue : ([] as string[]).concat(earlier, decodedValue));
    }
    return recordOf(values);
  };
  return Object.assign({}, ...url.split('?').map(parse));
}

function decode(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return value;
  }
}
