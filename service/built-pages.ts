/** Serves the pages that `scripts/stand-in.ts` makes of the stand-in's own folders. */
import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Route, ServiceAnswer } from './server';

const BUILD_FOLDER = fileURLToPath(new URL('../build/service', import.meta.url));
const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
};
/** What OPERATING.md recommends. In the smoke test, the pages have to obey it. */
const CONTENT_SECURITY_POLICY = "script-src 'self' blob: https://*.preloadcached";

export async function answerBuiltFile(folder: string, path: string): Promise<ServiceAnswer> {
  if (path.includes('..')) return { status: 404 };
  try {
    return {
      headers: {
        'content-type': CONTENT_TYPES[extname(path)] ?? 'application/octet-stream',
        'content-security-policy': CONTENT_SECURITY_POLICY,
      },
      body: await readFile(join(BUILD_FOLDER, folder, path)),
    };
  } catch {
    return { status: 404, body: 'not found' };
  }
}

/** Serves the scripts, styles and pictures of a folder's pages, below the address of these pages. */
export const createAssetsRoute = (folder: string, address: string): Route => ({
  method: 'GET',
  path: new RegExp(`^${address}/(assets/.+)$`),
  answer: (_request, match) => answerBuiltFile(folder, match![1]!),
});
