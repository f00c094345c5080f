/** Makes the client as families install it, and the hot update that brings it to the next version. */
import { createHash, type KeyObject } from 'node:crypto';
import { cp, mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { checkArchive, writeArchive } from '../src/base/files/resource-archive';
import type { RuntimeConfig } from '../src/config';
import { CONFIG_PATH, resourcePaths } from '../src/update/hot/resources';
import { signManifest } from '../src/update/signature';
import { makeProgram, type System } from './installed-program';
import { fetchNodeForTests } from './shipped-node';
import { createZip } from './zip';

/**
 * Lays the client as an installed program into `folder`. `appRoot` is the folder of the built client. With
 * `nodePath`, it gets that Node program in place of the one that ships.
 */
export async function packageClient(
  system: System,
  folder: string,
  appRoot: string,
  nodePath?: string,
): Promise<void> {
  const { archive: archivePath, config: configPath } = resourcePaths(join(folder, 'resources'));
  await rm(folder, { recursive: true, force: true });
  await mkdir(dirname(archivePath), { recursive: true });
  await archiveClient(archivePath, appRoot);
  await cp(join(appRoot, CONFIG_PATH), configPath);
  await makeProgram(system, folder, await readConfig(appRoot), nodePath);
}

/** Makes an installed client for this computer, for scripts and tests. */
export async function packageClientForThisComputer(folder: string, appRoot: string): Promise<void> {
  const system = process.platform === 'win32' ? 'windows' : 'linux';
  await packageClient(system, folder, appRoot, fetchNodeForTests());
}

/** Makes the zip file that the service offers as a hot update. With a private key, it is signed. */
export async function createUpdateBundle(appRoot: string, key?: KeyObject): Promise<Buffer> {
  const archivePath = join(await mkdtemp(join(tmpdir(), 'velmora-bundle-')), 'asar');
  await archiveClient(archivePath, appRoot);
  const header = checkArchive(archivePath);
  const [md5, sha256] = ['md5', 'sha256'].map(algorithm =>
    createHash(algorithm).update(header).digest('hex'),
  );
  const { appVersionCode, appVersion } = await readConfig(appRoot);
  const manifest = { md5, sha256, appVersionCode, appVersion };
  const files = {
    'updateDir/asar': await readFile(archivePath),
    'updateDir/update.json': JSON.stringify(key ? signManifest(manifest, key) : manifest),
  };
  await rm(dirname(archivePath), { recursive: true });
  return createZip(files);
}

async function archiveClient(archivePath: string, appRoot: string): Promise<void> {
  await writeArchive(archivePath, appRoot, await listShippedFiles(appRoot));
}

/**
 * The built client's files without source maps, and without pages for hosting: these load a script from the network, and
 * whatever runs in a page of the client may start programs.
 */
export async function listShippedFiles(appRoot: string): Promise<string[]> {
  const entries = await readdir(appRoot, { recursive: true, withFileTypes: true });
  const files = entries.filter(entry => entry.isFile() && !/\.map$|-hycache\.html$/.test(entry.name));
  const paths = files.map(({ parentPath, name }) => relative(appRoot, join(parentPath, name)));
  return paths.map(path => path.replaceAll('\\', '/')).sort();
}

async function readConfig(appRoot: string): Promise<RuntimeConfig> {
  return JSON.parse(await readFile(join(appRoot, CONFIG_PATH), 'utf8'));
}
