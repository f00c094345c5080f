import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { ProtocolLog } from '../../base/log/logger';
import { formatProtocolURL } from '../../base/tools/urls';
import { PROJECT_PATH } from '../../config';
import { network } from '../../shell';
import type { SchemePrivileges, Schemes } from '../../shell/types';
import { PC_SCHEMES } from '../../vocabulary';
import { findFile } from '../local-files';

export interface StreamAnswer {
  headers: Record<string, string>;
  data: Readable;
}

const STREAM_HEADERS = {
  'Accept-Encoding': 'gzip',
  'Cache-Control': 'max-age=18000',
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Credentials': 'true',
};

/** Installs the handlers of the client's own URL schemes, one for each scheme. */
export class ProtocolService {
  /** Begins with the client's own schemes: pages of the first one would lose their storage if it were another. */
  private declaredSchemes: readonly { scheme: string; privileges: SchemePrivileges }[] = PC_SCHEMES;

  constructor(
    private readonly schemes: Schemes,
    private readonly applicationFolder: string,
  ) {}

  /** Declares schemes in addition to those that are declared already. Call it before the shell is ready. */
  async init(schemes: typeof this.declaredSchemes): Promise<void> {
    this.declaredSchemes = [...new Set([...this.declaredSchemes, ...schemes])];
    this.schemes.registerPrivileged([...this.declaredSchemes]);
    ProtocolLog.info('初始化端内自定义协议注册');
  }

  isRegistered(scheme: string): boolean {
    return this.schemes.isHandled(scheme);
  }

  /** Without a handler, addresses of the scheme name files of the application folder. */
  interceptCustomFileProtocol(scheme: string, handler?: (url: string) => { path: string } | null): void {
    this.refuseDuplicate(scheme);
    this.schemes.handleFile(scheme, handler ?? (url => findApplicationFile(this.applicationFolder, url)));
  }

  /** The handler's headers count over the default ones. */
  interceptCustomStreamProtocol(
    scheme: string,
    handler: (url: string) => Promise<StreamAnswer | null>,
  ): void {
    this.refuseDuplicate(scheme);
    this.schemes.handleStream(scheme, async url => {
      const answer = await handler(url);
      return answer && { headers: { ...STREAM_HEADERS, ...answer.headers }, data: answer.data };
    });
  }

  private refuseDuplicate(scheme: string): void {
    if (!this.isRegistered(scheme)) return;
    const text = `schema: ${scheme} 已注册过，请修改协议名称`;
    ProtocolLog.info(text);
    throw new Error(text);
  }
}

/** Pages and what they load. The configuration beside them holds keys and must not be served. */
const SERVED_FOLDERS: readonly string[] = ['static', 'dist-render'];

/** "vedozeroz://static/update/index.html?v=2#/" is static/update/index.html of the application folder. */
export function findApplicationFile(folder: string, url: string): { path: string } | null {
  const [address = ''] = formatProtocolURL(url).url.split('#', 1);
  const [topFolder = '', ...rest] = address.split('/');
  const path = SERVED_FOLDERS.includes(topFolder) ? findFile(join(folder, topFolder), rest.join('/')) : null;
  return path ? { path } : null;
}

export const protocolInstance = new ProtocolService(network.schemes, PROJECT_PATH);
