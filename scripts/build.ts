/**
 * Builds the client into `build/app`, the application root that the installed client has too:
 * main.js, child/, bridge-scripts/, dist-render/render/pages/, static/, config/appConfig/runtime.json.
 */
import { cp, mkdir, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import * as esbuild from 'esbuild';
import { build as buildPages } from 'vite';

const root = fileURLToPath(new URL('..', import.meta.url));
export const APP_ROOT = join(root, 'build/app');

const forNode: esbuild.BuildOptions = {
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  sourcemap: true,
  logLevel: 'warning',
  // Packages in the older module format call `require` for Node's own modules.
  banner: {
    js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
  },
};

/** `driven` adds the entry through which scripts and tests operate the client. */
export async function build({ driven = false } = {}): Promise<void> {
  const started = Date.now();
  await rm(APP_ROOT, { recursive: true, force: true });
  await mkdir(APP_ROOT, { recursive: true });
  await Promise.all([mainProcess(driven), bridgeScripts(), pages(), staticFiles()]);
  console.log(`Built in ${Date.now() - started} ms.`);
}

async function mainProcess(driven: boolean): Promise<void> {
  const children = (await filesOf('src', /\/child\.ts$/)).map(path => [
    `child/${basename(dirname(path))}`,
    path,
  ]);
  await esbuild.build({
    ...forNode,
    entryPoints: Object.fromEntries([
      ['main', 'app/main.ts'],
      ...(driven ? [['driven', 'test/driver/driven.ts']] : []),
      ...children,
    ]),
    splitting: true,
    chunkNames: 'parts/[name]-[hash]',
    absWorkingDir: root,
    outdir: APP_ROOT,
  });
}

async function bridgeScripts(): Promise<void> {
  await esbuild.build({
    entryPoints: await filesOf('src/bridge/scripts', /scripts\/[^./]+\.ts$/),
    absWorkingDir: root,
    outdir: join(APP_ROOT, 'bridge-scripts'),
    bundle: true,
    platform: 'browser',
    target: 'chrome100',
    format: 'iife',
    logLevel: 'warning',
  });
}

async function pages(): Promise<void> {
  const names = await filesOf('pages', /\/index\.html$/);
  if (names.length === 0) return;
  await buildPages({
    root: join(root, 'pages'),
    // Pages are opened from several addresses, the disk among them.
    base: './',
    configFile: false,
    plugins: [vue()],
    logLevel: 'warn',
    build: {
      outDir: join(APP_ROOT, 'dist-render/render/pages'),
      target: 'chrome100',
      rollupOptions: { input: names.map(name => join(root, name)) },
    },
  });
}

async function staticFiles(): Promise<void> {
  await copyIfThere('static', 'static');
  await copyIfThere('config', 'config');
}

async function copyIfThere(from: string, to: string): Promise<void> {
  const there = await readdir(join(root, from)).catch(() => []);
  if (there.length > 0) await cp(join(root, from), join(APP_ROOT, to), { recursive: true });
}

/** Paths from the project's root, of the files below `folder` whose path matches. */
async function filesOf(folder: string, pattern: RegExp): Promise<string[]> {
  const all = await readdir(join(root, folder), { recursive: true });
  return all
    .map(path => `${folder}/${path.replaceAll('\\', '/')}`)
    .filter(path => pattern.test(path))
    .sort();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build();
