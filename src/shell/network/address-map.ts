/**
 * The engine loads pages of http and https only. Addresses of the client's own schemes and of local files are
 * therefore mapped to https hosts that exist nowhere else, and back at every border where the client sees an address:
 *
 *   first declared scheme    vedozeroz://static/a.html?x#y   https://static/a.html?x#y   (`location.host` is "static")
 *   every other scheme       brask://box/a.js                https://box.brask/a.js
 *   local files              file:///C:/a.png                https://localhost.file/C:/a.png
 *
 * Each host keeps an origin, and so a storage, of its own. This file is the only place that knows the mapping.
 */
export class AddressMap {
  private schemes: readonly string[] = [];

  declare(schemes: readonly string[]): void {
    this.schemes = schemes.map(scheme => scheme.toLowerCase());
  }

  get declared(): readonly string[] {
    return this.schemes;
  }

  /** The address in the form that the engine can load; any other address comes back unchanged. */
  toEngine(address: string): string {
    return engineAddress(address, this.schemes);
  }

  /** The address as the client and its pages write it. */
  fromEngine(address: string): string {
    if (address.startsWith('blob:')) return `blob:${this.fromEngine(address.slice('blob:'.length))}`;
    const parts = /^https:\/\/([^/?#:@]+)([/?#].*)?$/s.exec(address);
    if (!parts) return address;
    const [, host = '', rest = ''] = parts;
    const dot = host.lastIndexOf('.');
    const first = this.schemes[0];
    // Only a plain name of the first scheme stands alone; "https://localhost" is a real address.
    if (dot < 0) return first && isStandingAlone(host) ? `${first}://${host}${rest}` : address;
    const scheme = host.slice(dot + 1);
    if (!this.isOwnScheme(scheme)) return address;
    const name = host.slice(0, dot);
    return `${scheme}://${scheme === 'file' && name === 'localhost' ? '' : name}${rest}`;
  }

  /** Whether the client itself answers this address: one of its schemes or a local file, in either form. */
  isOwn(address: string): boolean {
    return this.isOwnScheme(schemeOf(this.fromEngine(address)));
  }

  private isOwnScheme(scheme: string): boolean {
    return scheme === 'file' || this.schemes.includes(scheme);
  }
}

export const schemeOf = (address: string): string =>
  /^([a-z][a-z0-9+.-]*):/i.exec(address)?.[1]?.toLowerCase() ?? '';

/** The other way round: a name that `engineAddress` leaves without a suffix. */
const isStandingAlone = (host: string): boolean =>
  engineAddress(`a://${host}/`, ['a']) === `https://${host}/`;

/** Also runs inside pages, which get its text: it must use nothing from around it. */
export function engineAddress(address: string, schemes: readonly string[]): string {
  const parts = /^\s*([a-z][a-z0-9+.-]*):[\\/]*([^\\/?#]*)(.*)$/is.exec(address);
  const scheme = parts?.[1]?.toLowerCase() ?? '';
  if (!parts || !(scheme === 'file' || schemes.includes(scheme))) return address;
  // "C:" reads as a host with an empty port: the drive letter becomes the host.
  let host = parts[2]!.replace(/:$/, '');
  let rest = parts[3]!;
  if (scheme === 'file') {
    if (!URL.canParse(address)) return address;
    // "file:///C:/a" has no host, "file://server/share" has one.
    const file = new URL(address);
    host = file.host || 'localhost';
    rest = file.href.slice('file://'.length + file.host.length);
  }
  // A number would be read as an IP address.
  const standsAlone =
    scheme === schemes[0] && /^[a-z0-9_-]+$/i.test(host) && !/^(0x[0-9a-f]*|\d+|localhost)$/i.test(host);
  const mapped = `https://${host}${standsAlone ? '' : `.${scheme}`}${rest}`;
  return URL.canParse(mapped) ? new URL(mapped).href : address;
}

export const addressMap = new AddressMap();
