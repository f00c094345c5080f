import { expect, test } from 'vitest';
import { AddressMap } from './address-map';

const map = new AddressMap();
map.declare(['vedozeroz', 'preloadcached', 'brask', 'qelliveprotocol'], ['qelliveprotocol']);

test.each([
  ['vedozeroz://static/a.html?u=https://x/y#/home', 'https://static/a.html?u=https://x/y#/home'],
  ['vedozeroz://dist-render/render', 'https://dist-render/render'],
  ['vedozeroz://10/a', 'https://10.vedozeroz/a'],
  ['vedozeroz://localhost/a', 'https://localhost.vedozeroz/a'],
  ['preloadcached://www.school.test/m/a.js', 'https://www.school.test.preloadcached/m/a.js'],
  ['brask://box/a.js', 'https://box.brask/a.js'],
])('%s is mapped to %s and back', (clientAddress, engineAddress) => {
  expect(map.toEngine(clientAddress)).toBe(engineAddress);
  expect(map.fromEngine(engineAddress)).toBe(clientAddress);
  expect(map.isClientAddress(clientAddress) && map.isClientAddress(engineAddress)).toBe(true);
});

test.each([
  ['file:///C:/a/b.png?x', /^https:\/\/disk-of-this-computer--\w{16}\.file\/C:\/a\/b\.png\?x$/],
  ['file:///tmp/a%23b.png', /^https:\/\/disk-of-this-computer--\w{16}\.file\/tmp\/a%23b\.png$/],
  ['file://server/share/a.png', /^https:\/\/server--\w{16}\.file\/share\/a\.png$/],
  ['qelliveprotocol://c/Users/a%20b.js', /^https:\/\/c--\w{16}\.qelliveprotocol\/Users\/a%20b\.js$/],
])('%s is mapped to a host that belongs to its folder alone', (clientAddress, engineAddress) => {
  expect(map.toEngine(clientAddress)).toMatch(engineAddress);
  expect(map.fromEngine(map.toEngine(clientAddress))).toBe(clientAddress);
  // Pages write the addresses of neighbouring files with the plain host.
  expect(map.fromEngine(map.toEngine(clientAddress).replace(/--\w{16}/, ''))).toBe(clientAddress);
  const hostOf = (address: string) => new URL(map.toEngine(address)).host;
  expect(hostOf(clientAddress.replace(/[^/]*$/, 'other.html'))).toBe(hostOf(clientAddress));
  expect(hostOf(clientAddress.replace(/[^/]*$/, 'sub/a.html'))).not.toBe(hostOf(clientAddress));
});

test.each([
  'https://www.school.test/a?b#c',
  'https://localhost/a',
  'https://localhost:8443/a',
  'http://static/a',
  'https://static@stranger.test/a',
  'https://window.shell/1',
  'about:blank',
  'data:text/html,vedozeroz://static/',
  'unknown://static/a',
])('%s is no address of the client, and is not mapped', address => {
  expect(map.toEngine(address)).toBe(address);
  expect(map.fromEngine(address)).toBe(address);
  expect(map.isClientAddress(address)).toBe(false);
});

test('a very long folder name takes no longer than others', () => {
  const start = performance.now();
  map.toEngine(`https://disk-of-this-computer.file/${'a'.repeat(100_000)}/`);
  map.toEngine(`file:///${'a'.repeat(100_000)}/`);
  expect(performance.now() - start).toBeLessThan(500);
});

test('addresses are normalised before they are mapped', () => {
  expect(map.toEngine('VEDOZEROZ://Static/a/../b.html')).toBe('https://static/b.html');
  expect(map.toEngine('vedozeroz://static/%2e%2e/%2E./etc/passwd')).toBe('https://static/etc/passwd');
  expect(map.toEngine('brask://C:\\Users\\u\\a.js')).toBe('https://c.brask/Users/u/a.js');
  expect(map.toEngine('brask:///Users/u/a.js')).toBe('https://users.brask/u/a.js');
});
