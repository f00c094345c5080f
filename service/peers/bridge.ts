/** For work on the page bridge: a page that calls every method, and what the client sends on behalf of pages. */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type { Peer, Route, ServiceAnswer, ServiceRequest } from '../server';

const file = (name: string, type: string): Route => ({
  method: 'GET',
  path: name === 'index.html' ? '/bridge-page' : `/bridge-page/${name}`,
  answer: async () => ({
    headers: { 'content-type': `${type}; charset=utf-8` },
    body: await readFile(fileURLToPath(new URL(`./bridge-page/${name}`, import.meta.url)), 'utf8'),
  }),
});

/** Answers what it was sent; of files the length. */
async function echo(request: ServiceRequest): Promise<ServiceAnswer> {
  const fields = Object.entries(await request.form());
  const data = Object.fromEntries(
    fields.map(([name, value]) => [name, typeof value === 'string' ? value : `${value.length} bytes`]),
  );
  return { body: { errNo: 0, errMsg: 'success', data } };
}

const UPLOADS = [
  '/icourse/openoraltest/uploadfile',
  '/stuinclass/na/interact/uploadpic',
  '/elearning/student/upload',
];

export const peer: Peer = {
  name: 'bridge',
  routes: [
    file('index.html', 'text/html'),
    file('calls.js', 'text/javascript'),
    file('page.js', 'text/javascript'),
    ...['/bridge-page/echo', ...UPLOADS].map(path => ({ method: 'POST', path, answer: echo })),
  ],
};
