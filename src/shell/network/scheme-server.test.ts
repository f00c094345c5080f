import { createReadStream, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { AllowedFiles } from './allowed-files';
import { SchemeServer } from './scheme-server';
import type { SchemeAnswer } from './schemes';

const folder = mkdtempSync(join(tmpdir(), 'velmora-scheme-'));
const filePath = join(folder, 'a.mp4');
const answers: Record<string, () => SchemeAnswer> = {
  'own://file': () => ({ path: filePath }),
  'own://folder': () => ({ path: folder }),
  'own://missing': () => ({ path: join(folder, 'missing') }),
  'own://nothing': () => null,
  'own://text': () => ({ headers: { LocalPath: '/用户/a', 'Content-Type': 'text/css' }, data: '正文' }),
  'own://opened': () => ({ headers: { 'Content-Type': 'text/css' }, data: createReadStream(filePath) }),
  'own://broken': () => {
    throw new Error('a handler fails');
  },
};
const server = new SchemeServer(async address => answers[address]?.() ?? null);

beforeAll(async () => {
  writeFileSync(filePath, '0123456789');
  await server.start();
});
afterAll(() => {
  server.stop();
  rmSync(folder, { recursive: true });
});

const get = (address: string, range?: string) =>
  fetch(server.bodyUrlOf(address), { headers: range ? { range } : {} });

test.each([
  [undefined, 200, '0123456789', null],
  ['bytes=3-', 206, '3456789', 'bytes 3-9/10'],
  ['bytes=3-5', 206, '345', 'bytes 3-5/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['lines=1-2', 200, '0123456789', null],
])('a file requested with the range %s gets the status %i', async (range, status, body, contentRange) => {
  for (const address of ['own://file', 'own://opened']) {
    const response = await get(address, range);
    expect([response.status, await response.text()]).toEqual([status, body]);
    expect(response.headers.get('content-range')).toBe(contentRange);
  }
});

test('the type of a file follows its name, unless the handler says otherwise', async () => {
  expect((await get('own://file')).headers.get('content-type')).toBe('video/mp4');
  expect((await get('own://opened')).headers.get('content-type')).toBe('text/css');
});

test('the headers of a handler are passed on, also with Chinese letters', async () => {
  const response = await get('own://text');
  expect(await response.text()).toBe('正文');
  expect(response.headers.get('content-type')).toBe('text/css');
  expect(decodeURIComponent(response.headers.get('localpath')!)).toBe('/用户/a');
});

test.each([
  ['own://missing', 404],
  ['own://folder', 404],
  ['own://nothing', 404],
  ['own://broken', 500],
])('%s is answered %i', async (address, status) => {
  expect((await get(address)).status).toBe(status);
});

test('a request without the secret path gets no file', async () => {
  const address = new URL(server.bodyUrlOf('own://file'));
  address.pathname = address.pathname.replace(/^\/[^/]+/, '/guess');
  expect((await fetch(address)).status).toBe(404);
});

test('files are found only in allowed folders, and not outside of them by a link or an escaped path', async () => {
  const allowedFolder = join(folder, 'allowed');
  mkdirSync(allowedFolder);
  writeFileSync(join(allowedFolder, 'in 1.png'), '');
  writeFileSync(join(folder, 'allowed-not.png'), '');
  symlinkSync(filePath, join(allowedFolder, 'link.png'));
  const files = new AllowedFiles();
  files.allow(allowedFolder);
  const base = pathToFileURL(allowedFolder).href;
  expect(await files.find(`${base}/in%201.png?x#y`)).toMatch(/in 1\.png$/);
  for (const path of ['/link.png', '-not.png', '/%2e%2e/a.mp4', '/..%2fa.mp4', '/missing.png']) {
    expect(await files.find(base + path), path).toBeNull();
  }
});
