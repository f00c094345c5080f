/** Builds the SDKs for page authors: `build/sdk/<folder>` is a package with types and a file for a script tag. */
import { cp, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { generateDtsBundle } from 'dts-bundle-generator';
import * as esbuild from 'esbuild';
import { LICENCES_FILE, readLicences } from './licences';

interface Sdk {
  /** Page authors import it by this name. */
  name: string;
  version: string;
  /** The global in which a script tag leaves it. */
  globalName: string;
}

/** By folder of `sdk`: each has an `index.ts` and a README whose example runs. */
export const SDKS: Readonly<Record<string, Sdk>> = {
  analytics: { name: 'qel-analytics', version: '0.1.30', globalName: 'QelAnalytics' },
  'page-bridge': { name: 'qel-page-bridge', version: '1.0.0', globalName: 'QelPageBridge' },
  hybrid: { name: 'qel-hybrid-sdk', version: '1.0.0', globalName: 'QelHybridSdk' },
  page: { name: 'qel-page-sdk', version: '1.0.0', globalName: 'QelPageSdk' },
  'front-utils': { name: 'qel-front-utils', version: '1.0.0', globalName: 'FrontUtils' },
  'older-page': { name: 'qel-page-sdk', version: '0.0.21-beta.1', globalName: 'HybridSdkCommon' },
};

/** The hosts of the service's pages, which the SDKs' routers open, and of its pictures. */
const { VITE_ONLINE_HOST, VITE_IMAGE_HOST, VITE_TEST_IMAGE_HOST, VITE_QUESTION_IMAGE_HOST } = process.env;
const HOSTS = { VITE_ONLINE_HOST, VITE_IMAGE_HOST, VITE_TEST_IMAGE_HOST, VITE_QUESTION_IMAGE_HOST };
if (VITE_ONLINE_HOST && !/^https?:\/\//.test(VITE_ONLINE_HOST))
  throw new Error(`VITE_ONLINE_HOST must begin with "https://": ${VITE_ONLINE_HOST}`);

const root = fileURLToPath(new URL('..', import.meta.url));
const entryPathOf = (folder: string) => join(root, 'sdk', folder, 'index.ts');

export async function buildSdks(targetFolder = join(root, 'build/sdk')): Promise<void> {
  const folders = Object.keys(SDKS);
  await Promise.all(folders.map(folder => buildSdkWithoutTypes(folder, join(targetFolder, folder))));
  const types = generateDtsBundle(
    folders.map(folder => ({
      filePath: entryPathOf(folder),
      // Pages with the script tag find the types under the script's global name.
      output: { noBanner: true, exportReferencedTypes: false, umdModuleName: SDKS[folder]!.globalName },
    })),
    { preferredConfigPath: join(root, 'tsconfig.json') },
  );
  await Promise.all(
    folders.map((folder, index) => writeFile(join(targetFolder, folder, 'index.d.ts'), types[index]!)),
  );
}

/** Builds a package without its types, which take seconds. */
export async function buildSdkWithoutTypes(folder: string, targetFolder: string): Promise<void> {
  const { name, version } = SDKS[folder]!;
  await mkdir(targetFolder, { recursive: true });
  const manifest = {
    name,
    version,
    type: 'module',
    types: './index.d.ts',
    exports: {
      '.': { types: './index.d.ts', default: './index.js' },
      './script.js': './script.js',
    },
  };
  const [{ metafile }] = await Promise.all([
    bundleSdk(folder, 'iife', join(targetFolder, 'script.js')),
    bundleSdk(folder, 'esm', join(targetFolder, 'index.js')),
    writeFile(join(targetFolder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`),
    cp(join(root, 'sdk', folder, 'README.md'), join(targetFolder, 'README.md')),
  ]);
  const licences = await readLicences(Object.keys(metafile.inputs));
  if (licences) await writeFile(join(targetFolder, LICENCES_FILE), licences);
}

/** Writes one file: "iife" for a script tag, "esm" for imports. */
export function bundleSdk(folder: string, format: 'iife' | 'esm', outfile: string) {
  return esbuild.build({
    entryPoints: [entryPathOf(folder)],
    outfile,
    bundle: true,
    format,
    globalName: format === 'iife' ? SDKS[folder]!.globalName : undefined,
    // Old phones have old web views, which don't know newer syntax.
    target: 'es2017',
    inject: [join(root, 'sdk/own-global.ts')],
    define: { 'import.meta.env': JSON.stringify(HOSTS) },
    minify: format === 'iife',
    metafile: true,
    charset: 'utf8',
    logLevel: 'warning',
  });
}
