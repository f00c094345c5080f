import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import os from 'node:os';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { AddressMap } from './address-map';
import type { CookieStore } from './cookie-store';
import { HookChain } from './hook-chain';
import { HttpClient, joinCookies } from './http-client';

const hostAddresses = vi.hoisted<Record<string, string>>(() => ({ 'far.test': '93.184.215.14' }));
vi.mock('node:dns/promises', () => ({
  lookup: async (host: string) => [{ address: hostAddresses[host] ?? '127.0.0.1', family: 4 }],
}));

const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {
  '/echo': async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const { cookie, authorization } = request.headers;
    const type = request.headers['content-type'];
    response.end(
      JSON.stringify({
        method: request.method,
        body: Buffer.concat(parts).toString(),
        type,
        cookie,
        authorization,
      }),
    );
  },
  '/302': (_, response) => response.writeHead(302, { location: '/echo', 'set-cookie': ['a=1', 'b=2'] }).end(),
  '/307': (_, response) => response.writeHead(307, { location: '/echo' }).end(),
  '/away': (request, response) =>
    response.writeHead(307, { location: `http://localhost:${request.socket.localPort}/echo` }).end(),
  '/loop': (_, response) => response.writeHead(302, { location: '/loop' }).end(),
  '/slow': () => {},
  '/endless': async (_, response) => {
    while (!response.destroyed)
      if (!response.write(Buffer.alloc(1024 * 1024))) await new Promise(resolve => setImmediate(resolve));
  },
  '/closed': endReusedConnection(socket => socket.end()),
  '/reset': endReusedConnection(socket => socket.resetAndDestroy()),
};
function endReusedConnection(end: (socket: Socket) => void): (typeof routes)[string] {
  return (request, response) => {
    const isFresh = request.socket.bytesWritten === 0;
    request.resume().once('end', () => (isFresh ? response.end('there') : end(request.socket)));
  };
}
const server = createServer((request, response) => routes[request.url!]!(request, response)).listen(
  0,
  '127.0.0.1',
);
const getBaseUrl = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

let hooks: HookChain;
let client: HttpClient;
let storedCookies: string[];
beforeEach(() => {
  storedCookies = [];
  hooks = new HookChain();
  const cookies = {
    isReady: true,
    createHeader: async () => storedCookies.join('; '),
    storeLines: async (lines: string[]) => void storedCookies.push(...lines),
  } as unknown as CookieStore;
  const bodyUrlOf = async (address: string) => `data:,${encodeURIComponent(address)}`;
  client = new HttpClient({
    map: new AddressMap(),
    hooks,
    cookies,
    bodyUrlOf,
    getUserAgent: () => 'velmora',
  });
});

test('one request keeps its id through hooks, redirects and its end', async () => {
  const events: string[] = [];
  hooks.onBeforeRequest(({ id, url }) => {
    events.push(`${id} before ${new URL(url).pathname}`);
    return url.endsWith('/start') ? { redirectURL: `${getBaseUrl()}/302` } : {};
  });
  hooks.onBeforeSendHeaders(({ requestHeaders }) => ({
    requestHeaders: { ...requestHeaders, authorization: 'x' },
  }));
  hooks.onHeadersReceived(({ responseHeaders }) => ({
    setCookie: responseHeaders['set-cookie']?.map(line => `${line}0`),
  }));
  hooks.onCompleted(({ id, status }) => events.push(`${id} done ${status}`));
  const response = await client.request({ url: `${getBaseUrl()}/start`, method: 'post', body: 'text' });
  expect(await response.json()).toMatchObject({
    method: 'GET',
    body: '',
    cookie: 'a=10; b=20',
    authorization: 'x',
  });
  expect(response.url).toBe(`${getBaseUrl()}/echo`);
  expect(events).toEqual([
    'main-1 before /start',
    'main-1 before /302',
    'main-1 before /echo',
    'main-1 done 200',
  ]);
});

test('a form is sent whole, also behind a redirect that keeps the body', async () => {
  const form = new FormData();
  form.append('name', '学生');
  form.append('file', new File(['content'], 'a.txt'));
  const response = await client.request({ url: `${getBaseUrl()}/307`, method: 'POST', body: form });
  const { method, type, body } = await response.json();
  expect([method, type]).toEqual(['POST', expect.stringMatching(/^multipart\/form-data; boundary=/)]);
  expect(body).toMatch(/name="name"\s+学生.*filename="a.txt".*content/s);
});

test.each(['/closed', '/reset'])(
  'a request is sent again if the server has just ended its reused connection: %s',
  async path => {
    await (await client.request({ url: `${getBaseUrl()}/echo` })).text();
    const response = await client.request({ url: `${getBaseUrl()}${path}`, method: 'POST', body: 'text' });
    expect(await response.text()).toBe('there');
  },
);

test('authorization and cookies are not sent on to another host after a redirect', async () => {
  const headers = { Authorization: 'secret', Cookie: 'own=1' };
  const response = await client.request({ url: `${getBaseUrl()}/away`, headers });
  const { cookie, authorization } = await response.json();
  expect([cookie, authorization]).toEqual([undefined, undefined]);
});

test('a request without cookies neither sends nor stores any', async () => {
  storedCookies.push('old=1');
  const response = await client.request({ url: `${getBaseUrl()}/302`, cookies: false });
  expect(await response.json()).not.toHaveProperty('cookie');
  expect(storedCookies).toEqual(['old=1']);
});

test('a redirect to another host can lead out of the addresses that get cookies', async () => {
  storedCookies.push('own=1');
  const mayUseCookies = (url: string) => url.startsWith(getBaseUrl());
  const [here, away] = await Promise.all(
    ['/302', '/away'].map(async path =>
      (await client.request({ url: getBaseUrl() + path, cookies: mayUseCookies })).json(),
    ),
  );
  expect([here.cookie, away.cookie]).toEqual(['own=1; a=1; b=2', undefined]);
});

test.each([
  ['/slow', { timeout: 50 }, 'timeout', 'net::ERR_TIMED_OUT'],
  ['/loop', {}, 'refused', 'net::ERR_TOO_MANY_REDIRECTS'],
  ['/blocked', {}, 'refused', 'net::ERR_BLOCKED_BY_CLIENT'],
])('%s with %j fails as "%s", and reports %s once', async (path, options, kind, reason) => {
  const failures: string[] = [];
  hooks.onBeforeRequest(({ url }) => ({ cancel: url.endsWith('/blocked') }));
  hooks.onFailed(({ error }) => failures.push(error));
  await expect(client.request({ url: getBaseUrl() + path, ...options })).rejects.toMatchObject({ kind });
  expect(failures).toEqual([reason]);
});

test.each([
  ['https://far.test/', 'http://127.0.0.1/', false],
  ['http://far.test/', 'http://hidden.test/', false],
  ['https://far.test/', 'http://far.test/a', true],
  // A test environment in the same building.
  ['http://school.test/', 'http://hidden.test/', true],
])('%s may send a request on to %s: %s', async (fromUrl, toUrl, isAllowed) => {
  const fetchMock = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('there'));
  fetchMock.mockResolvedValueOnce(new Response(null, { status: 302, headers: { location: toUrl } }));
  const whenRead = client.request({ url: fromUrl }).then(answer => answer.text());
  expect(await whenRead.catch(String)).toContain(isAllowed ? 'there' : 'net::ERR_UNSAFE_REDIRECT');
  // What has begun by https goes on so.
  expect(new URL(String(fetchMock.mock.lastCall![0])).protocol).toBe(new URL(fromUrl).protocol);
  fetchMock.mockRestore();
});

const LOOPBACK = { address: '127.0.0.1', internal: true };
test.each([
  ['INTERNET_DISCONNECTED', [LOOPBACK, { address: 'fe80::1' }]],
  ['NAME_NOT_RESOLVED', [LOOPBACK, { address: 'fe80::1' }, { address: '10.8.0.2' }]],
])('a host name that is not found is reported as %s with the addresses %j', async (reason, addresses) => {
  const mocks = [
    vi.spyOn(os, 'networkInterfaces').mockReturnValue({ en0: addresses as never }),
    vi
      .spyOn(globalThis, 'fetch')
      .mockRejectedValue(new TypeError('failed', { cause: { code: 'ENOTFOUND' } })),
  ];
  const whenAnswered = client.request({ url: 'http://velmora.test/' });
  await expect(whenAnswered).rejects.toThrow(`net::ERR_${reason}`);
  for (const mock of mocks) mock.mockRestore();
});

test('an answer without end is given up', async () => {
  const response = await client.request({ url: `${getBaseUrl()}/endless` });
  await expect(response.text()).rejects.toThrow('too long');
});

test('of two cookies with the same name the newer one is sent', () => {
  expect(joinCookies('a=1; b=2=3', 'b=new;c=4')).toBe('b=new; c=4; a=1');
  expect(joinCookies('a=1', '')).toBe('a=1');
});
