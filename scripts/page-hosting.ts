/**
 * The offline home page can also be hosted online. This adds what the hosting platform needs: a twin of the page, two lists,
 * and a tool for deployment. The client reads none of these files.
 */
import { createHash } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import * as esbuild from 'esbuild';
import mime from 'mime';

/** Where the page has its SDK. The twin loads it from the platform. */
export const PAGE_SDK_PATH = 'js/qel-page-sdk.js';
const { VITE_PAGE_SDK = 'https://static.velmora.example/qel-page-sdk/0.0.21-beta.1/qel-page-sdk.js' } =
  process.env;

/** `folder` has the built page, and the name of its module. */
export async function addHostingFiles(folder: string): Promise<void> {
  const moduleName = basename(folder);
  const pageText = await readFile(join(folder, 'index.html'), 'utf8');
  const twinText = pageText.replace(`./${PAGE_SDK_PATH}`, () => VITE_PAGE_SDK);
  const twinName = `index-${createHash('md5').update(twinText).digest('hex').slice(0, 8)}-hycache.html`;
  const assetPaths = (await readdir(join(folder, 'assets'))).sort().map(name => `assets/${name}`);
  const files: Record<string, string> = {
    [twinName]: twinText,
    // The client's own package.json, in a folder above, makes scripts ES modules. The tool is a CommonJS script.
    'package.json': '{"type":"commonjs"}',
    'mapper.json': JSON.stringify({
      module: moduleName,
      type: 'static',
      resourceList: [...assetPaths, twinName].map(path => ({
        url: `./${path}`,
        path,
        mime: mimeTypeOf(path),
      })),
    }),
    [`${moduleName}.json`]: JSON.stringify({
      route_platform: [],
      host: '/',
      path_perfix: 'static/hy/',
      module: moduleName,
      hash: String(Date.now()),
      platforms: [],
      is4gLoad: false,
      pages: [{ key: 'index', html: twinName, cache: false, resourceList: [] }],
    }),
  };
  await Promise.all([
    ...Object.entries(files).map(([name, text]) => writeFile(join(folder, name), text)),
    esbuild.build({
      entryPoints: [fileURLToPath(new URL('./recalc-md5.ts', import.meta.url))],
      outfile: join(folder, 'recalc-md5'),
      bundle: true,
      platform: 'node',
      logLevel: 'warning',
    }),
  ]);
}

/** The platform knows scripts by their older type. */
const mimeTypeOf = (path: string) => (path.endsWith('.js') ? 'application/javascript' : mime.getType(path));
