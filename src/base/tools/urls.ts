import { IGNORE_CLOUD_MATCH } from '../../vocabulary';
import { isObject } from './type-guards';

/** Host and port; "" when the text is no address. */
export const getDomain = (url: string): string => (URL.canParse(url) ? new URL(url).host : '');

/** The number 0 when it is missing or empty. */
export const getSearchParams = (url: string, key: string): string | 0 =>
  new URL(url).searchParams.get(key) || 0;

/** Takes everything up to the next "&", a fragment included. */
export function getUrlparams(url: string, key: string): string | null {
  const query = url.slice(url.indexOf('?') + 1 || url.length);
  const match = query.split('&').find(pair => pair.startsWith(`${key}=`));
  return match === undefined ? null : decodeURIComponent(match.slice(key.length + 1));
}

/** Parts of an address under one of the client's own schemes. */
export function formatProtocolURL(url: string): { url: string; search: string } {
  const search = url.match(/^[^#?]*(\?[^#]*)/)?.[1] ?? '';
  let rest = url.slice(url.indexOf('://') + 3);
  if (rest.endsWith('#/')) rest = rest.replace('#/', '');
  return { url: search ? rest.split('?')[0]! : rest, search };
}

export const fixPathSuffixBackslash = (path: string) => (!path || path.endsWith('/') ? path : `${path}/`);

export const fillFileProtocol = (path: string) =>
  !path || path.startsWith('file:///') ? path : `file://${path}`;

const IGNORE_ARG = `${IGNORE_CLOUD_MATCH}=1`;

/** Throws when the text is not an address. */
const requireUrl = (url: string) => new URL(url) && url;

/** Changes the query's pairs and leaves every other byte alone: addresses may be signed. */
function editQuery(url: string, edit: (pairs: string[]) => string[]): string {
  const [, path = '', query = '', fragment = ''] = requireUrl(url).match(/^([^?#]*)(?:\?([^#]*))?(#.*)?$/s)!;
  const pairs = edit(query.split('&').filter(Boolean));
  return `${path}${pairs.length > 0 ? `?${pairs.join('&')}` : ''}${fragment}`;
}

/** Exempts an address from the request-domain rules. */
export function addURLIgnoreArg(url: string): string {
  try {
    return editQuery(url, pairs => [...pairs.filter(pair => pair !== IGNORE_ARG), IGNORE_ARG]);
  } catch (error) {
    console.log('add url ignore arg error', url, (error as Error).message);
    return url;
  }
}

export function removeURLIgnoreArg(url: string): string {
  if (!url.includes(IGNORE_ARG)) return url;
  try {
    const plainUrl = editQuery(url, pairs => pairs.filter(pair => pair !== IGNORE_ARG));
    console.log('removeURLIgnoreArg origin:', url);
    console.log('removeURLIgnoreArg newUrl: ', plainUrl);
    return plainUrl;
  } catch (error) {
    console.log('add url ignore arg error', (error as Error).message);
    return url;
  }
}

export type Fields = Record<string, string | number | boolean | null | undefined>;

/** Fields as a query or form has them; one without a value is left out. */
export function toFormText(fields: Fields): string {
  const entries = Object.entries(fields).filter(([, value]) => value !== undefined && value !== null);
  return new URLSearchParams(entries.map(([name, value]) => [name, toFieldText(value)])).toString();
}

/** Pages send records, too, and lists of them. */
const toFieldText = (value: unknown) =>
  [value].flat().some(isObject) ? JSON.stringify(value) : String(value);

/** Adds a query record to an address that may have a query already. */
export function withQuery(url: string, query: Fields = {}): string {
  const addedQuery = toFormText(query);
  return addedQuery ? editQuery(url, pairs => [...pairs, addedQuery]) : url;
}
