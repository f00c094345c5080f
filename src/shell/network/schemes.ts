import type { SchemePrivileges, SchemeStream, Schemes } from '../types';
import { type AddressMap, addressMap, schemeOf } from './address-map';

type FileHandler = Parameters<Schemes['handleFile']>[1];
type StreamHandler = Parameters<Schemes['handleStream']>[1];
type Handler = { file: FileHandler } | { stream: StreamHandler };

export type SchemeAnswer = { path: string } | SchemeStream | null;

/** The handlers for addresses of the client's own schemes. */
export class SchemeHandlers implements Schemes {
  private readonly handlers = new Map<string, Handler>();

  constructor(private readonly map: AddressMap = addressMap) {}

  /**
   * Pages of own schemes are secure, have an origin of their own and may be fetched from anywhere whatever the
   * privileges say.
   */
  registerPrivileged(schemes: { scheme: string; privileges: SchemePrivileges }[]): void {
    const diskSchemes = schemes.filter(({ privileges }) => privileges.folderOrigins);
    this.map.declare(
      schemes.map(({ scheme }) => scheme),
      diskSchemes.map(({ scheme }) => scheme),
    );
  }

  handleFile(scheme: string, handler: FileHandler): void {
    this.handlers.set(scheme.toLowerCase(), { file: handler });
  }

  handleStream(scheme: string, handler: StreamHandler): void {
    this.handlers.set(scheme.toLowerCase(), { stream: handler });
  }

  isHandled(scheme: string): boolean {
    return this.handlers.has(scheme.toLowerCase());
  }

  /** `address` as pages write it. */
  async answer(address: string): Promise<SchemeAnswer> {
    const handler = this.handlers.get(schemeOf(address));
    if (!handler) return null;
    return 'file' in handler ? handler.file(address) : handler.stream(address);
  }
}
