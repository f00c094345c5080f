import { expect, test, vi } from 'vitest';
import { HookChain } from './hook-chain';

const dns = vi.hoisted(() => ({ addresses: [] as string[], lookedUpHosts: [] as string[] }));
vi.mock('node:dns/promises', () => ({
  lookup: async (host: string) => {
    dns.lookedUpHosts.push(host);
    if (host.includes('silent')) await new Promise(() => {});
    return dns.addresses.map(address => ({ address, family: address.includes(':') ? 6 : 4 }));
  },
  Resolver: class {
    resolve4 = async (host: string) => (host.startsWith('known') ? ['93.184.215.14'] : []);
    // Some name servers never answer this.
    resolve6 = async (host: string) => (host.startsWith('known') ? new Promise(() => {}) : []);
  },
}));

test.each([
  [['93.184.215.14', '2606:2800:21f:cb07::1'], false],
  // Some networks reach hosts without IPv6 by such an address (NAT64).
  [['64:ff9b::5db8:d70e'], false],
  [['127.0.0.1'], true],
  [['93.184.215.14', '192.168.1.1'], true],
  [['::1'], true],
  [['::ffff:10.0.0.1'], true],
  [['fd00::1'], true],
  [['fe80::1'], true],
])('a request limited to remote hosts is refused if its host is at %j: %s', async (addresses, isRefused) => {
  dns.addresses = addresses;
  const hooks = new HookChain();
  const runHooks = () => hooks.runRequestHooks({ url: 'http://any.example/' } as never, {});
  expect((await runHooks()).cancel).toBeUndefined();
  hooks.onBeforeRequest(() => ({ refuseNearby: true }));
  expect(Boolean((await runHooks()).cancel)).toBe(isRefused);
});

test("names of pages take only one of the client's two places for lookups", async () => {
  dns.lookedUpHosts = [];
  const hooks = new HookChain();
  hooks.onBeforeRequest(() => ({ refuseNearby: true }));
  for (const host of ['silent.example', 'silent.example', 'silent2.example', 'any.example'])
    void hooks.runRequestHooks({ url: `http://${host}/` } as never, {});
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(dns.lookedUpHosts).toEqual(['silent.example']);
  // They hold up neither a name that the name servers know nor an address without a name.
  for (const host of ['known.example', '93.184.215.14'])
    expect((await hooks.runRequestHooks({ url: `http://${host}/` } as never, {})).cancel).toBeUndefined();
});
