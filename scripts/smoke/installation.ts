/** A computer on which the client is installed, with everything that it stores. */
import { cp, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DrivenClient } from '../../driver/client';
import { hasPrivateInternet } from '../../service/public-hosts';
import { PRODUCT_NAME } from '../../src/shell/engine/product';
import { resourcePaths } from '../../src/update/hot/resources';
import { APP_ROOT } from '../build';
import { packageClientForThisComputer } from '../installed-client';
import { fetchNodeForTests } from '../shipped-node';

export interface Version {
  appVersion: string;
  appVersionCode: number;
}

const isWindows = process.platform === 'win32';

/**
 * Variables with which the system trusts the stand-in's certificate but Node doesn't, as where a school or a virus scanner
 * reads all connections.
 */
const createTrustVariables = () =>
  hasPrivateInternet && fetchNodeForTests() !== process.execPath
    ? { NODE_EXTRA_CA_CERTS: '', SSL_CERT_FILE: process.env.NODE_EXTRA_CA_CERTS }
    : {};

export class Installation {
  readonly paths;
  private readonly programFolder: string;

  /** `config` is the configuration of a client that finds the stand-in. */
  constructor(
    private readonly folder: string,
    private readonly config: object,
  ) {
    this.programFolder = join(folder, 'program');
    this.paths = resourcePaths(join(this.programFolder, 'resources'));
  }

  async install(version: Version): Promise<void> {
    await packageClientForThisComputer(this.programFolder, await this.copyBuiltClient(version));
  }

  /** The built client with another version number. */
  async copyBuiltClient(version: Version): Promise<string> {
    const appRoot = join(this.folder, `built-${version.appVersionCode}`);
    await cp(APP_ROOT, appRoot, { recursive: true });
    const config = JSON.stringify({ ...this.config, ...version });
    await writeFile(join(appRoot, 'config/appConfig/runtime.json'), config);
    return appRoot;
  }

  start(env: NodeJS.ProcessEnv): DrivenClient {
    const installedProgram = join(
      this.programFolder,
      isWindows ? `${PRODUCT_NAME}.exe` : PRODUCT_NAME.toLowerCase(),
    );
    const localFolder = join(this.folder, 'Local');
    const folderVariables = {
      XDG_CONFIG_HOME: localFolder,
      APPDATA: join(this.folder, 'Roaming'),
      LOCALAPPDATA: localFolder,
    };
    return new DrivenClient({
      installedProgram,
      env: { ...env, ...folderVariables, ...createTrustVariables(), VELMORA_RUNTIME_CONFIG: '' },
    });
  }
}
