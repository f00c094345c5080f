import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, createServer as createSocketServer } from 'node:net';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { cdnStats } from '../../config';
import { CDNRetryRequest, type CdnRetryCache } from './cdn-retry-request';
import { CDNRetryService } from './cdn-retry-service';
import { checkDomain } from './probe';

const table: CdnRetryCache = { alternativeDomains: { 'a.test': ['a-1.test', 'a-2.test'] } };
let workingHosts: string[];
let isOn: boolean;
let stats: typeof cdnStats;
const probe = vi.fn(async (url: string) => workingHosts.includes(new URL(url).host));

beforeEach(() => {
  isOn = true;
  workingHosts = [];
  stats = { ...cdnStats };
  probe.mockClear();
});

const createService = () =>
  new CDNRetryService({ readSwitch: () => isOn, readTable: () => table, probe, stats, saveStats: () => {} });

test('query returns the first host that answers, in the order of the table', async () => {
  workingHosts = ['a-2.test'];
  const cdn = createService();
  expect(await cdn.query('https://a.test/p/a.test.zip?x')).toBe('https://a-2.test/p/a.test.zip?x');
  expect(probe.mock.calls.map(([url]) => new URL(url).host)).toEqual(['a.test', 'a-1.test', 'a-2.test']);
  expect(stats).toMatchObject({
    mainRequestTotal: 1,
    mainFailRequests: 1,
    fallbackTotal: 1,
    fallbackSuccess: 1,
  });
});

test('a host that has answered is trusted until a download fails', async () => {
  workingHosts = ['a-1.test'];
  const cdn = createService();
  await cdn.query('https://a-1.test/x');
  await cdn.query('https://a-1.test/y');
  expect(probe).toHaveBeenCalledTimes(1);
  cdn.clean();
  await cdn.query('https://a-1.test/z');
  expect(probe).toHaveBeenCalledTimes(2);
  expect(stats).toMatchObject({
    totalRequest: 3,
    totalCached: 1,
    mainRequestTotal: 0,
    mainSuccessRequests: 2,
  });
});

test('a host that has fallen silent in the middle of a file comes after the others, though it still answers', async () => {
  workingHosts = ['a.test', 'a-1.test'];
  const cdn = createService();
  const chosenHosts: string[] = [];
  for (let attempt = 0; attempt < 4; attempt++) {
    const url = await cdn.query('https://a.test/x');
    chosenHosts.push(new URL(url).host);
    cdn.clean(url);
  }
  expect(chosenHosts).toEqual(['a.test', 'a-1.test', 'a.test', 'a-1.test']);
});

test.each(['https://a.test/x', 'https://other.test/x', 'ftp://a.test/x', '/tmp/x', 'https://'])(
  '%s comes back as it is when nothing answers',
  async url => {
    expect(await createService().query(url)).toBe(url);
  },
);

test('with the gray switch off query neither checks hosts nor counts requests, until it is turned on', async () => {
  isOn = false;
  const cdn = createService();
  await cdn.query('https://a.test/x');
  expect(probe).not.toHaveBeenCalled();
  expect(stats.totalRequest).toBe(0);
  isOn = true;
  await cdn.query('https://a.test/x');
  expect(probe).toHaveBeenCalled();
});

test('checkDomain accepts a host that answers with a status from 200 to 299, or with 304', async () => {
  const server = createServer((request, response) => {
    response.writeHead(Number(request.url?.slice(1))).end('a large file');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const probes = [200, 206, 304, 302, 404, 500].map(status => checkDomain(`${origin}/${status}`));
  expect(await Promise.all(probes)).toEqual([true, true, true, false, false, false]);
  server.close();
  expect(await checkDomain(`${origin}/200`)).toBe(false);
  expect(await checkDomain('https://no host/200')).toBe(false);
});

test('checkDomain gives up a host that accepts connections but is silent in the TLS handshake after five seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const server = createSocketServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const whenProbed = checkDomain(`https://127.0.0.1:${(server.address() as AddressInfo).port}/x`);
  await once(server, 'connection');
  vi.advanceTimersByTime(5000);
  expect(await whenProbed).toBe(false);
  server.close();
}, 9000);

const currentSeconds = () => Math.floor(Date.now() / 1000);

test.each<[string, CdnRetryCache | undefined, number, boolean]>([
  ['no table', undefined, 0, true],
  ['an old table', { ...table, alternativeDomainsExpireTime: currentSeconds() - 10 }, 0, true],
  ['an old table and a refusal', { ...table, alternativeDomainsExpireTime: currentSeconds() - 10 }, 1, false],
  ['a fresh table', { ...table, alternativeDomainsExpireTime: currentSeconds() + 1000 }, 0, false],
])('with %s the stored table of hosts is replaced: %s', async (_, storedTable, errNo, isReplaced) => {
  let currentTable: unknown = storedTable;
  const data = { alternativeDomainsExpireTime: 9, alternativeDomains: { h: [{ h1: 1 }, { h2: 1 }] } };
  new CDNRetryRequest({
    store: { get: () => currentTable, set: (_key, value) => (currentTable = value) },
    requestTable: async () => ({ errNo, data }),
  }).bootstrap();
  await new Promise(resolve => setImmediate(resolve));
  const fetchedTable = { alternativeDomainsExpireTime: 9, alternativeDomains: { h: ['h1', 'h2'] } };
  expect(currentTable).toEqual(isReplaced ? fetchedTable : storedTable);
});
