import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { LocalHttpServer } from './http-server';

let root: string;
let server: LocalHttpServer;
const otherServer = createServer();

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'http-'));
  await mkdir(join(root, 'Cocos'));
  await writeFile(join(root, 'Cocos/课 件.css'), '0123456789');
  await writeFile(join(root, 'other.json'), '{}');
  await new Promise<void>(resolve => otherServer.listen(0, '127.0.0.1', resolve));
  const { port } = otherServer.address() as AddressInfo;
  server = new LocalHttpServer(root, port);
  server.initServer();
  await vi.waitUntil(() => server.getDefaultPort() > port);
  await vi.waitUntil(() =>
    get('/').then(
      () => true,
      () => false,
    ),
  );
});
afterAll(async () => {
  otherServer.close();
  await rm(root, { recursive: true });
});

/** Sends the path as it is; `fetch` would resolve its dots. */
function get(path: string, headers = {}) {
  return new Promise<{ status?: number; headers: object; body: string }>((resolve, reject) => {
    const clientRequest = request(
      { host: '127.0.0.1', port: server.getDefaultPort(), path, headers },
      response => {
        let body = '';
        response.on('data', piece => {
          body += piece;
        });
        response.on('end', () => resolve({ status: response.statusCode, headers: response.headers, body }));
      },
    );
    clientRequest.on('error', reject).end();
  });
}

const FILE_PATH = '/Cocos/%E8%AF%BE%20%E4%BB%B6.css?v=3';

test('the server uses another port if its own is taken, and serves files whole and in parts', async () => {
  const wholeFile = await get(FILE_PATH);
  expect(wholeFile).toMatchObject({ status: 200, body: '0123456789' });
  expect(wholeFile.headers).toMatchObject({ 'content-type': 'text/css', 'access-control-allow-origin': '*' });
  const part = await get(FILE_PATH, { range: 'bytes=3-5' });
  expect(part).toMatchObject({ status: 206, body: '345', headers: { 'content-range': 'bytes 3-5/10' } });
  expect(await get(FILE_PATH, { range: 'bytes=10-' })).toMatchObject({ status: 416 });
});

test.each([
  ['/../../etc/passwd'],
  ['/%2e%2e/%2e%2e/etc/passwd'],
  ['/Cocos/none.js'],
  ['/Cocos'],
  ['/other.json'],
  ['/Cocos/../other.json'],
  [FILE_PATH, { host: 'rebound.example:8889' }],
])('%s is not found %j', async (path, headers?: object) => {
  expect(await get(path, headers)).toMatchObject({ status: 404, body: '' });
});

test('the server keeps its port when it restarts', async () => {
  const port = server.getDefaultPort();
  server.serverRestart();
  server.serverRestart();
  await expect(get(FILE_PATH)).rejects.toThrow();
  await vi.waitUntil(() =>
    get(FILE_PATH).then(
      () => true,
      () => false,
    ),
  );
  expect(server.getDefaultPort()).toBe(port);
});
