import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { fakeNetwork } from '../../../test/support/reporting';
import { BaseCheckWork } from '../system/network-check';
import { SystemHelper } from '../system/system-helper';
import { HealthService } from './health';

vi.unmock('../../shell');
vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));
vi.mock('../../base/http/net-request', () => import('../../../test/support/reporting'));

/** What `ping` prints after ten echoes, by system. Where some came back, one was lost, and the average is 23 ms. */
const SUMMARIES = {
  'chinese-windows': Buffer.from(
    'MTI3LjAuMC4xILXEIFBpbmcgzbO8xtDFz6I6CiAgICDK/b7dsPw6INLRt6LLzSA9IDEwo6zS0b3TytUgPSA5o6y2qsqnID0gMSAoMTAlILaqyqcpo6wKzfm3tdDQs8y1xLnAvMbKsbzkKNLUusHD686qtaXOuyk6CiAgICDX7rbMID0gMjJtc6Os1+6zpCA9IDI0bXOjrMa9vvkgPSAyM21zCg==',
    'base64',
  ),
  'english-windows': `Reply from 203.0.113.1: bytes=32 time=24ms TTL=56

Ping statistics for 203.0.113.1:
    Packets: Sent = 10, Received = 9, Lost = 1 (10% loss),
Approximate round trip times in milli-seconds:
    Minimum = 22ms, Maximum = 24ms, Average = 23ms
`,
  unreachable: `Reply from 192.168.1.5: Destination host unreachable.

Ping statistics for 203.0.113.1:
    Packets: Sent = 10, Received = 10, Lost = 0 (0% loss),
`,
  macos: `--- 203.0.113.1 ping statistics ---
10 packets transmitted, 9 packets received, 10.0% packet loss
round-trip min/avg/max/stddev = 21.963/23.104/24.120/0.512 ms
`,
  // On Linux.
  silent: `--- 203.0.113.1 ping statistics ---
10 packets transmitted, 0 received, 100% packet loss, time 9219ms
`,
};

const isWindows = process.platform === 'win32';
let folder: string;
const originalPath = process.env.PATH;

/** Programs of the system, played by scripts that come first in the path. */
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'programs-'));
  for (const [host, summary] of Object.entries(SUMMARIES)) await writeFile(join(folder, host), summary);
  const programs = {
    // The output comes in pieces that part a letter in the middle.
    ping: `head -c 17 ${folder}/$3 && sleep 0.1 && tail -c +18 ${folder}/$3
      [ "$3" != silent ]`,
    traceroute: 'printf "\\326\\320"; exit 1',
  };
  for (const [name, script] of Object.entries(programs)) {
    await writeFile(join(folder, name), `#!/bin/sh\n${script}\n`);
    await chmod(join(folder, name), 0o755);
  }
  process.env.PATH = folder + delimiter + originalPath;
});
afterAll(async () => {
  process.env.PATH = originalPath;
  await rm(folder, { recursive: true });
});

// Windows runs no scripts in the place of its programs.
test.skipIf(isWindows).each([
  ['chinese-windows', { lost: 10, time: 23, success: true }],
  ['english-windows', { lost: 10, time: 23, success: true }],
  ['unreachable', { lost: 100, time: 0, success: true }],
  ['macos', { lost: 10, time: 23, success: true }],
  ['silent', { lost: 100, time: 0, success: false }],
  ['-f', { lost: 0, time: 0, success: false }],
])('ping of %j returns %j', async (host, figures) => {
  expect(await new HealthService().ping(host)).toEqual({ host, ...figures });
});

test.skipIf(isWindows)('tracert returns decoded text, or an error text without the program', async () => {
  expect(await new HealthService().tracert('host')).toBe('中');
  process.env.PATH = '';
  expect(await new HealthService().tracert('host')).toBe('traceroute 出错');
  process.env.PATH = folder + delimiter + originalPath;
});

test('the network counts as available if one site answers', async () => {
  const server = createServer(({ url }, response) => url === '/' && response.end()).listen(0, '127.0.0.1');
  await new Promise(resolve => server.once('listening', resolve));
  const goodSite = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const deadSite = 'http://127.0.0.1:1';
  fakeNetwork.sentRequests.length = 0;
  expect(await new BaseCheckWork([deadSite, goodSite]).init()).toBe(true);
  expect(await new BaseCheckWork([deadSite]).init()).toBe(false);
  const points = fakeNetwork.sentRequests.map(({ record }) => record);
  expect(points).toMatchObject([
    { checknetworkrhttp: expect.stringMatching(/^\d+$/) },
    { checknetworkresult: '1' },
    { checknetworkresult: '-1' },
  ]);

  const sites = [deadSite];
  const helper = new SystemHelper(sites, () => false);
  for (let i = 0; i < 4; i++) expect(await helper.checkNetWork()).toBe(false);
  sites[0] = goodSite;
  expect(await helper.checkNetWork()).toBe(false);
  expect(await helper.checkNetWork()).toBe(true);

  // A silent site counts as dead after four seconds, and nobody waits for it.
  const start = performance.now();
  expect(await new BaseCheckWork([`${goodSite}/silent`, goodSite]).init()).toBe(true);
  expect(performance.now() - start).toBeLessThan(3000);
  server.close();
  server.closeAllConnections();
});
