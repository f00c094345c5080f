import { createHash } from 'node:crypto';

/**
 * The engine loads pages of http and https only. Addresses of the client's own schemes and of local files are
 * therefore mapped to https hosts that exist nowhere else, and back at every border where the client sees an address:
 *
 *   first declared scheme    vedozeroz://static/a.html?x#y   https://static/a.html?x#y   (`location.host` is "static")
 *   every other scheme       brask://box/a.js                https://box.brask/a.js
 *   local files              file:///C:/a.png                https://disk-of-this-computer.file/C:/a.png
 *
 * Pages write local files in this form. The engine's form also has a digest of the folder:
 * "disk-of-this-computer--<16 digits>.file". The host of local files is not "localhost", because some pages take that for
 * a developer's computer, and then talk to nothing else. Each host keeps an origin, and so a storage and a process, of its
 * own. Pages from the disk get one for each folder, unless `storageKeyOf` puts folders together: a piece of courseware that
 * hangs or crashes takes no other one along. This file is the only place that knows the mapping.
 */
export class AddressMap {
  private schemes: readonly string[] = [];
  private diskSchemes: readonly string[] = ['file'];
  storageKeyOf = (folder: string): string => folder;

  /** `diskSchemes`: those whose pages lie in folders of the disk. */
  declare(schemes: readonly string[], diskSchemes: readonly string[] = []): void {
    this.schemes = schemes.map(scheme => scheme.toLowerCase());
    this.diskSchemes = ['file', ...diskSchemes.map(scheme => scheme.toLowerCase())];
  }

  get declaredSchemes(): readonly string[] {
    return this.schemes;
  }

  /** The address in the form that the engine can load; any other address comes back unchanged. */
  toEngine(address: string): string {
    const mappedAddress = toEngineAddress(address, this.schemes);
    if (mappedAddress === address || !this.diskSchemes.includes(schemeOf(address))) return mappedAddress;
    const url = new URL(mappedAddress);
    // Not by a regular expression, which would take hours for the longest address that a page can name.
    const folder = url.pathname.slice(0, url.pathname.lastIndexOf('/') + 1).toLowerCase();
    url.hostname = url.hostname.replace(
      /\.[^.]*$/,
      scheme => `--${hashOf(this.storageKeyOf(folder))}${scheme}`,
    );
    return url.href;
  }

  /**
   * The same for a page in a frame of another page. `parentUrl`, the address of that page, is in the engine's form. If
   * both are on the disk, they get the same host, because courseware and the frames in it reach into each other.
   */
  toEngineWithin(parentUrl: string, address: string): string {
    const mappedAddress = this.toEngine(address);
    if (!this.diskSchemes.includes(schemeOf(address)) || !URL.canParse(parentUrl)) return mappedAddress;
    const [url, { hostname }] = [new URL(mappedAddress), new URL(parentUrl)];
    if (hostname.replace(FOLDER_HASH_PATTERN, '') === url.hostname.replace(FOLDER_HASH_PATTERN, ''))
      url.hostname = hostname;
    return url.href;
  }

  /** The address as the client and its pages write it. */
  fromEngine(address: string): string {
    if (address.startsWith('blob:')) return `blob:${this.fromEngine(address.slice('blob:'.length))}`;
    const parts = /^https:\/\/([^/?#:@]+)([/?#].*)?$/s.exec(address);
    if (!parts) return address;
    const [, host = '', path = ''] = parts;
    const dotIndex = host.lastIndexOf('.');
    const firstScheme = this.schemes[0];
    // Only hosts of the first scheme have no suffix; "https://localhost" is a real address.
    if (dotIndex < 0)
      return firstScheme && isHostWithoutSuffix(host) ? `${firstScheme}://${host}${path}` : address;
    const scheme = host.slice(dotIndex + 1);
    if (!this.isOwnScheme(scheme)) return address;
    const hostWithoutFolder = this.diskSchemes.includes(scheme)
      ? host.replace(FOLDER_HASH_PATTERN, '')
      : host;
    const hostName = hostWithoutFolder.slice(0, hostWithoutFolder.lastIndexOf('.'));
    return `${scheme}://${scheme === 'file' && hostName === 'disk-of-this-computer' ? '' : hostName}${path}`;
  }

  /** Whether the client itself answers this address: one of its schemes or a local file, in either form. */
  isClientAddress(address: string): boolean {
    return this.isOwnScheme(schemeOf(this.fromEngine(address)));
  }

  private isOwnScheme(scheme: string): boolean {
    return scheme === 'file' || this.schemes.includes(scheme);
  }
}

/** A folder's name is the same at every start: what its pages have stored is found again. */
const hashOf = (folder: string): string => createHash('sha256').update(folder).digest('hex').slice(0, 16);
const FOLDER_HASH_PATTERN = /--[0-9a-f]{16}(?=\.[^.]*$)/;

export const schemeOf = (address: string): string =>
  /^([a-z][a-z0-9+.-]*):/i.exec(address)?.[1]?.toLowerCase() ?? '';

/** Whether `toEngineAddress` maps this name to a host without a suffix. */
const isHostWithoutSuffix = (host: string): boolean =>
  toEngineAddress(`a://${host}/`, ['a']) === `https://${host}/`;

/** Also runs inside pages, which get its text: it must use nothing from around it. */
export function toEngineAddress(address: string, schemes: readonly string[]): string {
  const parts = /^\s*([a-z][a-z0-9+.-]*):[\\/]*([^\\/?#]*)(.*)$/is.exec(address);
  const scheme = parts?.[1]?.toLowerCase() ?? '';
  if (!parts || !(scheme === 'file' || schemes.includes(scheme))) return address;
  // "C:" reads as a host with an empty port: the drive letter becomes the host.
  let host = parts[2]!.replace(/:$/, '');
  let path = parts[3]!;
  if (scheme === 'file') {
    if (!URL.canParse(address)) return address;
    // "file:///C:/a" has no host, "file://server/share" has one.
    const fileUrl = new URL(address);
    host = fileUrl.host || 'disk-of-this-computer';
    path = fileUrl.href.slice('file://'.length + fileUrl.host.length);
  }
  // A number would be read as an IP address.
  const needsNoSuffix =
    scheme === schemes[0] && /^[a-z0-9_-]+$/i.test(host) && !/^(0x[0-9a-f]*|\d+|localhost)$/i.test(host);
  const mappedAddress = `https://${host}${needsNoSuffix ? '' : `.${scheme}`}${path}`;
  return URL.canParse(mappedAddress) ? new URL(mappedAddress).href : address;
}

export const addressMap = new AddressMap();
