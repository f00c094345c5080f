import { PC_SCHEMES } from '../vocabulary';

const PAGE_SCHEMES = new RegExp(`^(https?|${PC_SCHEMES.map(({ scheme }) => scheme).join('|')})://`, 'i');

/**
 * A page address names the web or one of the client's own schemes; everything else, `file:` addresses included, is a
 * file on this machine. Only the beginning counts: a folder may well be called "httpdocs".
 */
export function classifyAddress(address: string): 'page' | 'file' {
  return PAGE_SCHEMES.test(address) ? 'page' : 'file';
}
