import { PC_SCHEMES } from '../vocabulary';

const OWN_SCHEMES = PC_SCHEMES.map(({ scheme }) => scheme).join('|');
const PAGE_SCHEMES = new RegExp(`^(https?|${OWN_SCHEMES})://`, 'i');
const TAKEN_FOR_PATH = new RegExp(`^(${OWN_SCHEMES}):[/\\\\](?![/\\\\])([^?#]*)`, 'i');

/**
 * A page address names the web or one of the client's own schemes; everything else, `file:` addresses included, is a
 * file on this machine. Only the beginning counts: a folder may well be called "httpdocs".
 */
export function classifyAddress(address: string): 'page' | 'file' {
  return PAGE_SCHEMES.test(address) ? 'page' : 'file';
}

/**
 * Repairs an address of one of the client's own pages that was normalised like a path of this system, as in
 * "vedozeroz:/static".
 */
export function restorePageAddress(address: string): string {
  return address.replace(TAKEN_FOR_PATH, (_, scheme, rest) => `${scheme}://${rest.replaceAll('\\', '/')}`);
}
