import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { LocalHttpServer } from './http-server';

let root: string;
let server: LocalHttpServer;
const taken = createServer();

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'http-'));
  await mkdir(join(root, 'Cocos'));
  await writeFile(join(root, 'Cocos/课 件.css'), '0123456789');
  await writeFile(join(root, 'other.json'), '{}');
  await new Promise<void>(resolve => taken.listen(0, '127.0.0.1', resolve));
  const { port } = taken.address() as AddressInfo;
  server = new LocalHttpServer(root, port);
  server.initServer();
  await vi.waitUntil(() => server.getDefaultPort() > port);
  await vi.waitUntil(() =>
    ask('/').then(
      () => true,
      () => false,
    ),
  );
});
afterAll(async () => {
  taken.close();
  await rm(root, { recursive: true });
});

/** Sends the path as it is; `fetch` would resolve its dots. */
function ask(path: string, headers = {}) {
  return new Promise<{ status?: number; headers: object; body: string }>((resolve, reject) => {
    const asked = request({ host: '127.0.0.1', port: server.getDefaultPort(), path, headers }, answer => {
      let body = '';
      answer.on('data', piece => {
        body += piece;
      });
      answer.on('end', () => resolve({ status: answer.statusCode, headers: answer.headers, body }));
    });
    asked.on('error', reject).end();
  });
}

const FILE = '/Cocos/%E8%AF%BE%20%E4%BB%B6.css?v=3';

test('the server uses another port if its own is taken, and serves files whole and in parts', async () => {
  const whole = await ask(FILE);
  expect(whole).toMatchObject({ status: 200, body: '0123456789' });
  expect(whole.headers).toMatchObject({ 'content-type': 'text/css', 'access-control-allow-origin': '*' });
  const part = await ask(FILE, { range: 'bytes=3-5' });
  expect(part).toMatchObject({ status: 206, body: '345', headers: { 'content-range': 'bytes 3-5/10' } });
  expect(await ask(FILE, { range: 'bytes=10-' })).toMatchObject({ status: 416 });
});

test.each([
  ['/../../etc/passwd'],
  ['/%2e%2e/%2e%2e/etc/passwd'],
  ['/Cocos/none.js'],
  ['/Cocos'],
  ['/other.json'],
  ['/Cocos/../other.json'],
  [FILE, { host: 'rebound.example:8889' }],
])('%s is not found %j', async (path, headers?: object) => {
  expect(await ask(path, headers)).toMatchObject({ status: 404, body: '' });
});

test('the server keeps its port when it restarts', async () => {
  const port = server.getDefaultPort();
  server.serverRestart();
  server.serverRestart();
  await expect(ask(FILE)).rejects.toThrow();
  await vi.waitUntil(() =>
    ask(FILE).then(
      () => true,
      () => false,
    ),
  );
  expect(server.getDefaultPort()).toBe(port);
});
