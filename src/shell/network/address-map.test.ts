import { expect, test } from 'vitest';
import { AddressMap } from './address-map';

const map = new AddressMap();
map.declare(['vedozeroz', 'preloadcached', 'qelliveprotocol']);

test.each([
  ['vedozeroz://static/a.html?u=https://x/y#/home', 'https://static/a.html?u=https://x/y#/home'],
  ['vedozeroz://dist-render/render', 'https://dist-render/render'],
  ['vedozeroz://10/a', 'https://10.vedozeroz/a'],
  ['vedozeroz://localhost/a', 'https://localhost.vedozeroz/a'],
  ['preloadcached://www.school.test/m/a.js', 'https://www.school.test.preloadcached/m/a.js'],
  ['qelliveprotocol://c/Users/a%20b.js', 'https://c.qelliveprotocol/Users/a%20b.js'],
  ['file:///C:/a/b.png?x', 'https://localhost.file/C:/a/b.png?x'],
  ['file:///tmp/a%23b.png', 'https://localhost.file/tmp/a%23b.png'],
  ['file://server/share/a.png', 'https://server.file/share/a.png'],
])('%s is loaded as %s and read back', (own, engine) => {
  expect(map.toEngine(own)).toBe(engine);
  expect(map.fromEngine(engine)).toBe(own);
  expect(map.isOwn(own) && map.isOwn(engine)).toBe(true);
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
])("%s is nobody else's address and stays as it is", address => {
  expect(map.toEngine(address)).toBe(address);
  expect(map.fromEngine(address)).toBe(address);
  expect(map.isOwn(address)).toBe(false);
});

test('addresses are brought into standard form before they are loaded', () => {
  expect(map.toEngine('VEDOZEROZ://Static/a/../b.html')).toBe('https://static/b.html');
  expect(map.toEngine('vedozeroz://static/%2e%2e/%2E./etc/passwd')).toBe('https://static/etc/passwd');
  expect(map.toEngine('qelliveprotocol://C:\\Users\\u\\a.js')).toBe('https://c.qelliveprotocol/Users/u/a.js');
  expect(map.toEngine('qelliveprotocol:///Users/u/a.js')).toBe('https://users.qelliveprotocol/u/a.js');
});
