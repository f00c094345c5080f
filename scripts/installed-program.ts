/**
 * The program of an installed client: Node with `app/installed.ts` in it, which Node calls a single executable
 * application.
 */
import { execFileSync } from 'node:child_process';
import { chmod, copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import * as esbuild from 'esbuild';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';
import type { RuntimeConfig } from '../src/config';
import { PRODUCT_NAME } from '../src/shell/engine/product';
import { fetchNodeForThisComputer, fetchShippedNode } from './shipped-node';

/** Node looks for a start script under this name, but only if the fuse, a text in its program, is followed by ":1". */
const SCRIPT_NAME = 'NODE_SEA_BLOB';
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';
/** The subsystem of a Windows program that has windows: no console is opened for it. */
const GUI_SUBSYSTEM = 2;
const ENGLISH = 1033;

const root = fileURLToPath(new URL('..', import.meta.url));

const SYSTEMS = {
  linux: { nodePackage: 'linux-x64', make: makeLinuxProgram },
  windows: { nodePackage: 'win-x64', make: makeWindowsProgram },
};
export type System = keyof typeof SYSTEMS;
export const systemNames = Object.keys(SYSTEMS) as System[];

/** Makes an installed client's program in `folder` from the Node program at `nodePath`, or else from the one that ships. */
export async function makeProgram(
  system: System,
  folder: string,
  config: RuntimeConfig,
  nodePath?: string,
): Promise<void> {
  const tempFolder = await mkdtemp(join(tmpdir(), 'velmora-program-'));
  const scriptPath = await buildStartScript(tempFolder, config, nodePath ?? fetchNodeForThisComputer());
  await SYSTEMS[system].make(
    folder,
    nodePath ?? fetchShippedNode(SYSTEMS[system].nodePackage),
    scriptPath,
    config,
  );
  await rm(tempFolder, { recursive: true });
}

/** `app/installed.ts` in the form in which Node takes a script into its program. Each version has a form of its own. */
async function buildStartScript(
  tempFolder: string,
  { appName }: RuntimeConfig,
  nodePath: string,
): Promise<string> {
  const pathOf = (name: string) => join(tempFolder, name);
  await esbuild.build({
    entryPoints: [join(root, 'app/installed.ts')],
    outfile: pathOf('start.cjs'),
    bundle: true,
    define: { APP_NAME: JSON.stringify(appName) },
    // The `require` of such a program only knows Node's own modules.
    banner: { js: "require = require('node:module').createRequire(process.execPath);" },
    platform: 'node',
    target: 'node20',
    logLevel: 'warning',
  });
  const settings = {
    main: pathOf('start.cjs'),
    output: pathOf('start'),
    disableExperimentalSEAWarning: true,
  };
  await writeFile(pathOf('start.json'), JSON.stringify(settings));
  execFileSync(nodePath, ['--experimental-sea-config', pathOf('start.json')], { stdio: 'ignore' });
  return pathOf('start');
}

async function makeLinuxProgram(folder: string, nodePath: string, scriptPath: string): Promise<void> {
  const programPath = join(folder, PRODUCT_NAME.toLowerCase());
  await copyFile(nodePath, programPath);
  await chmod(programPath, 0o755);
  const injectorPath = join(root, 'node_modules/postject/dist/cli.js');
  const args = [injectorPath, programPath, SCRIPT_NAME, scriptPath, '--sentinel-fuse', FUSE];
  execFileSync(process.execPath, args, { stdio: 'ignore' });
}

async function makeWindowsProgram(
  folder: string,
  nodePath: string,
  scriptPath: string,
  config: RuntimeConfig,
): Promise<void> {
  const programPath = join(folder, `${PRODUCT_NAME}.exe`);
  const programContent = await readFile(nodePath);
  programContent.write('1', programContent.indexOf(`${FUSE}:0`) + FUSE.length + 1);
  // Node's own signature isn't valid for the changed program.
  const program = NtExecutable.from(programContent, { ignoreCert: true });
  program.newHeader.optionalHeader.subsystem = GUI_SUBSYSTEM;
  const resources = NtExecutableResource.from(program);
  await describeProgram(resources.entries, config);
  const bin = new Uint8Array(await readFile(scriptPath)).buffer;
  resources.entries.push({ type: 10, id: SCRIPT_NAME, lang: ENGLISH, codepage: 0, bin });
  resources.outputResource(program);
  await writeFile(programPath, new Uint8Array(program.generate()));
  const libraryPath = join(root, 'node_modules/koffi/build/koffi/win32_x64/koffi.node');
  await copyFile(libraryPath, join(folder, 'resources/koffi.node'));
}

/** Sets the icon, the names and the version that Windows shows for the program. */
async function describeProgram(
  entries: NtExecutableResource['entries'],
  { appVersion, appVersionCode }: RuntimeConfig,
): Promise<void> {
  const picture = await readFile(join(root, 'static/icon.png'));
  const icon = Data.IconFile.from(createIconFile(picture)).icons.map(({ data }) => data);
  Resource.IconGroupEntry.replaceIconsForResource(entries, 1, ENGLISH, icon);
  const [version] = Resource.VersionInfo.fromEntries(entries);
  const names = ['FileDescription', 'ProductName', 'InternalName', 'CompanyName', 'LegalCopyright'];
  const texts = Object.fromEntries(names.map(name => [name, PRODUCT_NAME]));
  version!.setStringValues(
    { lang: ENGLISH, codepage: 1200 },
    { ...texts, OriginalFilename: `${PRODUCT_NAME}.exe` },
  );
  const fullVersion = `${appVersion}.${appVersionCode}`;
  version!.setFileVersion(fullVersion, ENGLISH);
  version!.setProductVersion(fullVersion, ENGLISH);
  version!.outputToResourceEntries(entries);
}

/** An ICO file with one image of 256 × 256 pixels. The format writes this size as 0. */
function createIconFile(picture: Buffer): Buffer {
  const header = Buffer.alloc(22);
  [0, 1, 1].forEach((value, index) => void header.writeUInt16LE(value, 2 * index));
  header.writeUInt16LE(1, 10);
  header.writeUInt16LE(32, 12);
  header.writeUInt32LE(picture.length, 14);
  header.writeUInt32LE(header.length, 18);
  return Buffer.concat([header, picture]);
}
