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
import { LICENCES, licencesOf } from './licences';
import { addHostingFiles, PAGE_SDK } from './page-hosting';
import { buildSdks, bundleSdk } from './sdks';

const root = fileURLToPath(new URL('..', import.meta.url));
export const APP_ROOT = join(root, 'build/app');

const forNode: esbuild.BuildOptions = {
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
  const target = `${APP_ROOT}-${process.pid}`;
  await mkdir(target, { recursive: true });
  const bundled = Promise.all([
    buildMainProcess(target, withDriver),
    buildBridgeScripts(target),
    buildClientPages(target),
  ]);
  await Promise.all([bundled, copyStaticFiles(target)]);
  await writeFile(join(target, LICENCES), await licencesOf((await bundled).flat()));
  await moveIntoPlace(target);
  console.log(`Built in ${Date.now() - startTime} ms.`);
}

/** Replaces the folder's contents, not the folder: a running client and its helpers have it as working directory. */
async function moveIntoPlace(built: string): Promise<void> {
  await mkdir(APP_ROOT, { recursive: true });
  const names = await readdir(built);
  const oldNames = (await readdir(APP_ROOT)).filter(name => !names.includes(name));
  for (const name of oldNames) await rm(join(APP_ROOT, name), { recursive: true, force: true });
  for (const name of names) await replace(join(APP_ROOT, name), join(built, name));
  await rm(built, { recursive: true });
}

async function replace(target: string, source: string): Promise<void> {
  await rm(target, { recursive: true, force: true });
  try {
    await rename(source, target);
  } catch (error) {
    // Another build has put its own folder here since the removal.
    if ((error as NodeJS.ErrnoException).code !== 'ENOTEMPTY') throw error;
    await replace(target, source);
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

async function buildMainProcess(target: string, withDriver: boolean): Promise<string[]> {
  const children = (await filesOf('src', /\/child\.ts$/)).map(path => [
    `child/${basename(dirname(path))}`,
    path,
  ]);
  return bundle({
    ...forNode,
    entryPoints: Object.fromEntries([
      ['main', 'app/main.ts'],
      ...(withDriver ? [['driven', 'driver/driven.ts']] : []),
      ...children,
    ]),
    plugins: [quickHttp],
    splitting: true,
    chunkNames: 'parts/[name]-[hash]',
    outdir: target,
  });
}

async function buildBridgeScripts(target: string): Promise<string[]> {
  return bundle({
    entryPoints: await filesOf('src/bridge/scripts', /scripts\/[^./]+\.ts$/),
    outdir: join(target, 'bridge-scripts'),
    platform: 'browser',
    target: 'chrome100',
    format: 'iife',
  });
}

/** Builds the client's pages. Folders in `PLACES` are built separately, so that each has all that it needs. */
async function buildClientPages(target: string): Promise<string[]> {
  const allPages = await filesOf('pages', /\.html$/);
  const isIn = (folder: string) => (path: string) => path.startsWith(`pages/${folder}/`);
  const separateFolders = Object.keys(PLACES);
  const otherPages = allPages.filter(path => !separateFolders.some(folder => isIn(folder)(path)));
  const bundled = await Promise.all([
    buildPages('pages', otherPages, join(target, COMMON_PLACE)),
    ...separateFolders.map(folder =>
      buildPages(`pages/${folder}`, allPages.filter(isIn(folder)), join(target, PLACES[folder]!)),
    ),
  ]);
  for (const [folder, name] of Object.entries(FIXED_NAMES)) {
    await rename(join(target, COMMON_PLACE, folder), join(target, COMMON_PLACE, name));
  }
  // A classroom page compares these versions with those of the overlays that are online.
  await writeFile(join(target, PLACES['overlays/live']!, 'config.json'), JSON.stringify(CommonUIConfig));
  const offlineHome = join(target, PLACES['offline-home']!);
  const { metafile } = await bundleSdk('older-page', 'iife', join(offlineHome, PAGE_SDK));
  await addHostingFiles(offlineHome);
  return [...bundled.flat(), ...Object.keys(metafile.inputs)];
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
const template = { compilerOptions: { comments: false } };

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

export async function buildPages(folder: string, input: string[], outDir: string): Promise<string[]> {
  const { output } = (await vite.build({
    root: join(root, folder),
    // Pages are opened from several addresses, the disk among them.
    base: './',
    configFile: false,
    plugins: [drawnAnimations, vue({ features: { componentIdGenerator }, template })],
    logLevel: 'warn',
    build: {
      outDir,
      emptyOutDir: false,
      target: 'chrome100',
      rolldownOptions: {
        input: input.map(path => join(root, path)),
        checks: { pluginTimings: false, eval: false },
      },
    },
  })) as vite.Rolldown.RolldownOutput;
  return output.flatMap(file => (file.type === 'chunk' ? file.moduleIds : file.originalFileNames));
}

async function copyStaticFiles(target: string): Promise<void> {
  for (const folder of ['static', 'config']) {
    await cp(join(root, folder), join(target, folder), { recursive: true });
  }
  // Otherwise Node would use the nearest package.json above: an installed client lies in the user's folder, which may
  // have one.
  await writeFile(join(target, 'package.json'), JSON.stringify({ type: 'module' }));
}

/** Paths from the project's root, of the files below `folder` whose path matches. */
export async function filesOf(folder: string, pattern: RegExp): Promise<string[]> {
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
