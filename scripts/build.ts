/**
 * Builds the client into `build/app`, the application root that the installed client has too:
 * main.js, child/, bridge-scripts/, dist-render/render/pages/, static/, config/appConfig/runtime.json.
 */
import { cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import vue from '@vitejs/plugin-vue';
import * as esbuild from 'esbuild';
import * as vite from 'vite';
import { COMMON_PLACE, FIXED_NAMES, PLACES } from '../pages/places';
import { CommonUIConfig } from '../pages/room/vocabulary/overlays';
import { LICENCES_FILE, readLicences } from './licences';
import { addHostingFiles, PAGE_SDK_PATH } from './page-hosting';
import { buildSdks, bundleSdk } from './sdks';

const root = fileURLToPath(new URL('..', import.meta.url));
export const APP_ROOT = join(root, 'build/app');

const nodeBuildOptions: esbuild.BuildOptions = {
  platform: 'node',
  target: 'node20',
  format: 'esm',
  sourcemap: true,
  // CommonJS packages in the bundle call `require` for Node's built-in modules; ES modules have no `require`.
  banner: {
    js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
  },
  // Keeps `ws` from loading packages that don't ship with the client. Node would search for them up to `C:\node_modules`, where
  // every user of the computer can put a program.
  define: { 'process.env.WS_NO_BUFFER_UTIL': '"1"', 'process.env.WS_NO_UTF_8_VALIDATE': '"1"' },
};

/** `withDriver` adds the entry through which scripts and tests operate the client. */
export async function build({ withDriver = false } = {}): Promise<void> {
  const startTime = Date.now();
  // Built in a folder beside and then moved into place, so that a client that is started meanwhile is complete.
  const targetFolder = `${APP_ROOT}-${process.pid}`;
  await mkdir(targetFolder, { recursive: true });
  const bundling = Promise.all([
    buildMainProcess(targetFolder, withDriver),
    buildBridgeScripts(targetFolder),
    buildClientPages(targetFolder),
  ]);
  await Promise.all([bundling, copyStaticFiles(targetFolder)]);
  await writeFile(join(targetFolder, LICENCES_FILE), await readLicences((await bundling).flat()));
  await moveIntoPlace(targetFolder);
  console.log(`Built in ${Date.now() - startTime} ms.`);
}

/** Replaces the folder's contents, not the folder: a running client and its helpers have it as working directory. */
async function moveIntoPlace(builtFolder: string): Promise<void> {
  await mkdir(APP_ROOT, { recursive: true });
  const names = await readdir(builtFolder);
  const oldNames = (await readdir(APP_ROOT)).filter(name => !names.includes(name));
  for (const name of oldNames) await rm(join(APP_ROOT, name), { recursive: true, force: true });
  for (const name of names) await replaceEntry(join(APP_ROOT, name), join(builtFolder, name));
  await rm(builtFolder, { recursive: true });
}

async function replaceEntry(targetPath: string, sourcePath: string): Promise<void> {
  await rm(targetPath, { recursive: true, force: true });
  try {
    await rename(sourcePath, targetPath);
  } catch (error) {
    // Another build has put its own folder here since the removal.
    if ((error as NodeJS.ErrnoException).code !== 'ENOTEMPTY') throw error;
    await replaceEntry(targetPath, sourcePath);
  }
}

/** Returns the paths of all files that are in the bundles, as `buildPages` does. */
async function bundle(options: esbuild.BuildOptions): Promise<string[]> {
  const { metafile } = await esbuild.build({
    ...options,
    absWorkingDir: root,
    bundle: true,
    logLevel: 'warning',
    metafile: true,
  });
  return Object.keys(metafile.inputs);
}

/**
 * Replaces imports of `node:http` with a call. Since Node 22 that module also exports `WebSocket`. An import would load it,
 * with all of Node's `fetch`, and so delay every start.
 */
const quickHttp: esbuild.Plugin = {
  name: 'quick-http',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^node:http$/ }, ({ path }) => ({ path, namespace: 'quick' }));
    onLoad({ filter: /^/, namespace: 'quick' }, ({ path }) => ({
      contents: `module.exports = process.getBuiltinModule('${path}')`,
    }));
  },
};

async function buildMainProcess(targetFolder: string, withDriver: boolean): Promise<string[]> {
  const childEntries = (await findFiles('src', /\/child\.ts$/)).map(path => [
    `child/${basename(dirname(path))}`,
    path,
  ]);
  return bundle({
    ...nodeBuildOptions,
    entryPoints: Object.fromEntries([
      ['main', 'app/main.ts'],
      ...(withDriver ? [['driven', 'driver/driven.ts']] : []),
      ...childEntries,
    ]),
    plugins: [quickHttp],
    splitting: true,
    chunkNames: 'parts/[name]-[hash]',
    outdir: targetFolder,
  });
}

async function buildBridgeScripts(targetFolder: string): Promise<string[]> {
  return bundle({
    entryPoints: await findFiles('src/bridge/scripts', /scripts\/[^./]+\.ts$/),
    outdir: join(targetFolder, 'bridge-scripts'),
    platform: 'browser',
    target: 'chrome100',
    format: 'iife',
  });
}

/** Builds the client's pages. Folders in `PLACES` are built separately, so that each has all that it needs. */
async function buildClientPages(targetFolder: string): Promise<string[]> {
  const allPages = await findFiles('pages', /\.html$/);
  const isIn = (folder: string) => (path: string) => path.startsWith(`pages/${folder}/`);
  const separateFolders = Object.keys(PLACES);
  const otherPages = allPages.filter(path => !separateFolders.some(folder => isIn(folder)(path)));
  const sourceFiles = await Promise.all([
    buildPages('pages', otherPages, join(targetFolder, COMMON_PLACE)),
    ...separateFolders.map(folder =>
      buildPages(`pages/${folder}`, allPages.filter(isIn(folder)), join(targetFolder, PLACES[folder]!)),
    ),
  ]);
  for (const [folder, name] of Object.entries(FIXED_NAMES)) {
    await rename(join(targetFolder, COMMON_PLACE, folder), join(targetFolder, COMMON_PLACE, name));
  }
  // A classroom page compares these versions with those of the overlays that are online.
  await writeFile(
    join(targetFolder, PLACES['overlays/live']!, 'config.json'),
    JSON.stringify(CommonUIConfig),
  );
  const offlineHomeFolder = join(targetFolder, PLACES['offline-home']!);
  const { metafile } = await bundleSdk('older-page', 'iife', join(offlineHomeFolder, PAGE_SDK_PATH));
  await addHostingFiles(offlineHomeFolder);
  return [...sourceFiles.flat(), ...Object.keys(metafile.inputs)];
}

/**
 * Makes the id that ties a component's scoped styles to its elements. By default the id also depends on the path from
 * the build's root. But all builds share one cache of components, so those that several builds use would lose their
 * styles.
 */
const componentIdGenerator = (
  _path: string,
  source: string,
  _isProduction: boolean | undefined,
  hash: (text: string) => string,
) => hash(source);

/** Leaves out comments. One before a component's first element would be a second root, and take its classes away. */
const templateOptions = { compilerOptions: { comments: false } };

/** Runs the code that describes an animation while pages are built, so that pages contain only the finished data. */
const drawnAnimations: vite.Plugin = {
  name: 'drawn-animations',
  load: {
    filter: { id: /\.lottie\.ts$/ },
    async handler(id) {
      const { default: data } = await import(pathToFileURL(id).href);
      return `export default JSON.parse(${JSON.stringify(JSON.stringify(data))})`;
    },
  },
};

export async function buildPages(folder: string, pagePaths: string[], outDir: string): Promise<string[]> {
  const { output } = (await vite.build({
    root: join(root, folder),
    // Pages are opened from several addresses, the disk among them.
    base: './',
    configFile: false,
    plugins: [drawnAnimations, vue({ features: { componentIdGenerator }, template: templateOptions })],
    logLevel: 'warn',
    build: {
      outDir,
      emptyOutDir: false,
      target: 'chrome100',
      rolldownOptions: {
        input: pagePaths.map(path => join(root, path)),
        checks: { pluginTimings: false, eval: false },
      },
    },
  })) as vite.Rolldown.RolldownOutput;
  return output.flatMap(file => (file.type === 'chunk' ? file.moduleIds : file.originalFileNames));
}

async function copyStaticFiles(targetFolder: string): Promise<void> {
  for (const folder of ['static', 'config']) {
    await cp(join(root, folder), join(targetFolder, folder), { recursive: true });
  }
  // Otherwise Node would use the nearest package.json above: an installed client lies in the user's folder, which may
  // have one.
  await writeFile(join(targetFolder, 'package.json'), JSON.stringify({ type: 'module' }));
}

/** Paths from the project's root, of the files below `folder` whose path matches. */
export async function findFiles(folder: string, pattern: RegExp): Promise<string[]> {
  const paths = await readdir(join(root, folder), { recursive: true });
  return paths
    .map(path => `${folder}/${path.replaceAll('\\', '/')}`)
    .filter(path => pattern.test(path))
    .sort();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await build();
  await buildSdks();
}
