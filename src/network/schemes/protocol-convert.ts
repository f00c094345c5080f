/**
 * The forms of one local file: its path, its file URL, and its address under a scheme of the client's own, in which
 * the drive letter (Windows) or the first folder becomes the host. Conversions never fail: what cannot be converted
 * is logged and comes back unchanged.
 */
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { MainLog } from '../../base/log/logger';
import { classifyAddress } from '../page-address';

export class ProtocolConvert {
  /** "C:" to "qelliveprotocol://c" and back: hosts are lower-case, this remembers how the root was written. */
  private readonly roots = new Map<string, string>();
  private readonly platform: path.PlatformPath;

  constructor(private readonly isWindows: boolean) {
    this.platform = isWindows ? path.win32 : path.posix;
  }

  _localFile2ProtocolUrl(address: string, scheme: string): string {
    MainLog.debug('_localFile2ProtocolUrl ', address);
    if (classifyAddress(address) === 'page') return address;
    const filePath = this._fileUrl2FilePath(address);
    return convertOrKeep(filePath, '_localFile2ProtocolUrl error:', () => {
      const { root, rest } = this.splitRoot(filePath);
      const urlRoot = `${scheme}://${root.replace(/[/:]/, '').toLowerCase()}`;
      const cacheHits = this.roots.has(root) ? 1 : 0;
      this.roots.set(root, urlRoot).set(urlRoot, root);
      const url = `${urlRoot}/${escapeInPath(rest)}`;
      MainLog.debug(`PROTOCOL_1 matchCache=${cacheHits} result=${url}`);
      return url;
    });
  }

  _protocolUrl2LocalFile(url: string, scheme: string): string {
    const prefix = `${scheme}://`;
    if (url.startsWith(scheme) && !url.startsWith(prefix)) {
      MainLog.warn('Invalid protocol URL format:', url);
      return url;
    }
    return convertOrKeep(url, '_protocolUrl2LocalFile error: ', () => {
      const hostAndPath = url.startsWith(prefix) ? url.slice(prefix.length) : url;
      // The form with the whole path, "C:\a" or "/Users/a", may come back from a page as it was given.
      const [, host = '', rest = ''] = /^[\\/]*([^\\/]+)(.*)$/s.exec(hostAndPath) ?? [];
      const name = host.replace(/:$/, '');
      if (this.isWindows && !/^[a-z]$/i.test(name)) throw new Error(`no drive in ${url}`);
      const root =
        this.roots.get(prefix + name) ?? (this.isWindows ? `${name}:` : `/${decodeURIComponent(name)}`);
      return this.platform.normalize(root + decodeURIComponent(rest));
    });
  }

  _fileUrl2FilePath(text: string): string {
    if (!text.startsWith('file:')) return text;
    return convertOrKeep(text, '_fileUrl2FilePath error:', () =>
      fileURLToPath(text, { windows: this.isWindows }),
    );
  }

  _filePath2fileUrl(text: string): string {
    if (!text || text.startsWith('file:')) return text;
    return convertOrKeep(
      text,
      '_filePath2fileUrl error:',
      () => pathToFileURL(text, { windows: this.isWindows }).href,
    );
  }

  _convert2protocol(address: string, scheme: string): string {
    return this._localFile2ProtocolUrl(address, scheme);
  }

  /** Scheme and whole path: containers append to it, and the browser brings the result into the usual form. */
  _convert2protocolWithDiskFlag(address: string, scheme: string): string {
    return convertOrKeep(address, '_convert2protocolWithDiskFlag error', () => {
      if (classifyAddress(address) === 'page') return address;
      return `${scheme}://${escapeInPath(this._fileUrl2FilePath(address))}`;
    });
  }

  /** Takes every form that a page may have been given. A plain local path is only brought into form. */
  _convert2filepath(text: string): string {
    if (text.startsWith('file:')) return this._fileUrl2FilePath(text);
    const scheme = /^([a-z][a-z0-9+.-]+):\/\//i.exec(text)?.[1];
    return scheme ? this._protocolUrl2LocalFile(text, scheme) : this.platform.normalize(text);
  }

  _stop(): void {
    this.roots.clear();
  }

  private splitRoot(filePath: string): { root: string; rest: string } {
    const parts = this.isWindows
      ? /^([a-z]:)[\\/]*(.*)$/is.exec(filePath)
      : /^\/*(\/[^/]+)\/*(.*)$/s.exec(filePath);
    if (!parts) throw new Error(`no drive or first folder in ${filePath}`);
    const [, root = '', rest = ''] = parts;
    return { root, rest: this.isWindows ? rest.replaceAll('\\', '/') : rest };
  }
}

/** Characters that would end the path, or change it when the address is read. */
function escapeInPath(text: string): string {
  return text.replace(/[%#?]/g, encodeURIComponent);
}

function convertOrKeep(input: string, label: string, convert: () => string): string {
  try {
    return convert();
  } catch (error) {
    MainLog.error(label, error instanceof Error ? error.message : error);
    return input;
  }
}

export const protocolConvert = new ProtocolConvert(process.platform === 'win32');
