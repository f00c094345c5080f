/**
 * The engine loads pages of http and https only. Addresses of the client's own schemes and of local files are
 * therefore mapped to https hosts that exist nowhere else, and back at every border where the client sees an address:
 *
 *   first declared scheme    vedozeroz://static/a.html?x#y   https://static/a.html?x#y   (`location.host` is "static")
 *   every other scheme       brask://box/a.js                https://box.brask/a.js
 *   local files              file:///C:/a.png                https://localhost.file/C:/a.png
 *
 * Each host keeps an origin, and so a storage, of its own. This is the only place that knows the mapping.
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
    const parts = /^([a-z][a-z0-9+.-]*):[\\/]*([^\\/?#]*)(.*)$/is.exec(address.trim());
    const scheme = parts?.[1]?.toLowerCase() ?? '';
    if (!parts || !this.isOwnScheme(scheme)) return address;
    const host = scheme === 'file' ? fileHost(address) : { name: parts[2]!, rest: parts[3]! };
    const plain = scheme === this.schemes[0] && isPlainHost(host.name);
    // "C:" reads as a host with an empty port: the drive letter becomes the host.
    const name = host.name.replace(/:$/, '');
    return standardForm(`https://${name}${plain ? '' : `.${scheme}`}${host.rest}`) ?? address;
  }

  /** The address as the client and its pages write it. */
  fromEngine(address: string): string {
    const parts = /^https:\/\/([^/?#:@]+)(.*)$/s.exec(address);
    if (!parts) return address;
    const [, host = '', rest = ''] = parts;
    const dot = host.lastIndexOf('.');
    if (dot < 0)
      return this.schemes[0] && isPlainHost(host) ? `${this.schemes[0]}://${host}${rest}` : address;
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

/** "file:///C:/a" has no host, "file://server/share" has one. */
function fileHost(address: string): { name: string; rest: string } {
  const { host, href } = new URL(address);
  return { name: host || 'localhost', rest: href.slice('file://'.length + host.length) };
}

/** Names that may stand alone as an https host: no dots, and neither a number (an IP address) nor this machine. */
const isPlainHost = (host: string): boolean =>
  /^[a-z0-9_-]+$/i.test(host) && !/^(0x[0-9a-f]*|\d+|localhost)$/i.test(host);

function standardForm(address: string): string | null {
  return URL.canParse(address) ? new URL(address).href : null;
}

export const addressMap = new AddressMap();
