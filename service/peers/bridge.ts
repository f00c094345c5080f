/** For work on the page bridge: serves a page that calls every method, and takes what the client then sends for it. */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { createZip } from '../../scripts/zip';
import type { Peer, Route, ServiceAnswer, ServiceRequest } from '../server';

/** A script of these pages, written in TypeScript so that its calls are checked against the host object's types. */
const createScriptRoute = (name: string): Route => ({
  method: 'GET',
  path: `/bridge-page/${name}.js`,
  answer: async () => {
    const { outputFiles } = await build({
      entryPoints: [fileURLToPath(new URL(`./bridge-page/${name}.ts`, import.meta.url))],
      bundle: true,
      format: 'esm',
      write: false,
    });
    return { headers: { 'content-type': 'text/javascript' }, body: outputFiles[0]!.text };
  },
});

const createFileRoute = (name: string, contentType: string): Route => ({
  method: 'GET',
  path: `/bridge-page/${name}`.replace(/(\/index)?\.html$/, ''),
  answer: async () => ({
    headers: { 'content-type': `${contentType}; charset=utf-8` },
    body: await readFile(fileURLToPath(new URL(`./bridge-page/${name}`, import.meta.url)), 'utf8'),
  }),
});

/** Answers with the fields that it was sent; for a file with its length. */
async function echo(request: ServiceRequest): Promise<ServiceAnswer> {
  const fields = Object.entries(await request.form());
  const data = Object.fromEntries(
    fields.map(([name, value]) => [name, typeof value === 'string' ? value : `${value.length} bytes`]),
  );
  return { body: { errNo: 0, errMsg: 'success', data } };
}

const UPLOAD_PATHS = ['/icourse/openoraltest/uploadfile', '/stuinclass/na/interact/uploadpic'];

export const peer: Peer = {
  name: 'bridge',
  routes: [
    createFileRoute('index.html', 'text/html'),
    createFileRoute('room-view.html', 'text/html'),
    createScriptRoute('page'),
    createScriptRoute('room'),
    createScriptRoute('room-view'),
    {
      method: 'GET',
      path: '/bridge-page/package.zip',
      answer: async () => ({ body: await createZip({ 'package/config.json': '{"page":1}' }) }),
    },
    ...['/bridge-page/echo', ...UPLOAD_PATHS].map(path => ({ method: 'POST', path, answer: echo })),
  ],
};
