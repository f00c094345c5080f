/** Redirects on the way to a file. All hosts are this computer, but only the address of "hidden.test" says so. */
import dns from 'node:dns';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { requestFile } from './file-response';

vi.mock('node:dns/promises', () => ({
  lookup: async (host: string) => [
    { address: host === 'hidden.test' ? '127.0.0.1' : '93.184.215.14', family: 4 },
  ],
}));

/** Where the server sends the next requests, until it answers. */
let redirects: string[];
const requests: IncomingMessage[] = [];
const server = createServer((request, response) => {
  requests.push(request);
  const location = redirects.shift();
  // The body of a redirect never ends here.
  if (location) response.writeHead(302, { location }).write('moved');
  else response.end('there');
}).listen(0, '127.0.0.1');

beforeAll(() => {
  vi.spyOn(dns, 'lookup').mockImplementation(((
    _host: string,
    _options: object,
    callback: (error: null, addresses: object[]) => void,
  ) => callback(null, [{ address: '127.0.0.1', family: 4 }])) as never);
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});
beforeEach(() => {
  requests.length = 0;
});

const urlOn = (host: string) => `http://${host}:${(server.address() as AddressInfo).port}/file`;
const request = (request: object = {}) =>
  requestFile(
    { url: urlOn('far.test'), folder: '', partialName: '', ...request },
    0,
    new AbortController().signal,
  );

test('a download follows redirects to another host and back, without its cookies', async () => {
  redirects = [urlOn('cache.test'), urlOn('far.test'), urlOn('far.test')];
  const { body } = await request({ headers: { Cookie: 'a=1', Authorization: 'secret', 'x-own': '1' } });
  expect(String((await body!.toArray())[0])).toBe('there');
  const sentHeaders = requests.map(({ headers }) => [
    headers.cookie,
    headers.authorization,
    headers['x-own'],
  ]);
  expect(sentHeaders).toEqual([['a=1', 'secret', '1'], ...Array(3).fill([undefined, undefined, '1'])]);
});

test('a download arrives although the host that redirects it has not escaped its Chinese name', async () => {
  redirects = [Buffer.from('/课件').toString('latin1')];
  await request();
  expect(requests.map(({ url }) => decodeURI(url!))).toEqual(['/file', '/课件']);
});

test.each(['127.0.0.1', 'hidden.test'])('a redirect to a program nearby is not followed: %s', async host => {
  redirects = [urlOn(host)];
  await expect(request()).rejects.toThrow('a program nearby');
  expect(requests).toHaveLength(1);
});

test('a file that has to come over https is not requested over http', async () => {
  await expect(request({ isHttpsOnly: true })).rejects.toThrow('over https');
  expect(requests).toHaveLength(0);
});
