import { expect, test, vi } from 'vitest';
import { runtimeConfig } from '../../config';
import type { Page, ResourceType } from '../../shell/types';
import { isForbidden, withoutCookies } from './strangers';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);

const HOME = `${runtimeConfig.appHost}/student/home`;
const STRANGER = 'https://stranger.test/';

const asked = (
  url: string,
  [from = '', ...around]: string[],
  resourceType: ResourceType = 'xhr',
  method = 'GET',
) => ({
  url,
  method,
  resourceType,
  page: {} as Page,
  frame: { isMainFrame: around.length === 0, url: from, around },
});

test.each<[frames: string[], type: ResourceType, method: string, isSent: boolean]>([
  [[HOME], 'xhr', 'POST', true],
  [['', HOME], 'xhr', 'GET', true],
  [[STRANGER, HOME], 'xhr', 'GET', false],
  [['about:srcdoc', STRANGER, HOME], 'image', 'GET', false],
  [['data:text/html,x', HOME], 'xhr', 'GET', false],
  [[HOME, STRANGER, HOME], 'xhr', 'GET', false],
  [[HOME.replace('https', 'http')], 'xhr', 'GET', false],
  [[STRANGER], 'mainFrame', 'GET', true],
  [[STRANGER], 'mainFrame', 'POST', false],
  [['', STRANGER], 'subFrame', 'GET', false],
])('from %j as %s by %s: his cookies are sent: %s', (frames, type, method, isSent) => {
  expect(withoutCookies(asked(HOME, frames, type, method), {})).toEqual(isSent ? {} : { Cookie: '' });
});

test.each([
  ['vedozeroz://static/a.js', true],
  ['file:///home/a.png', true],
  ['http://127.0.0.1:8889/a', true],
  ['http://192.168.1.1/', true],
  ['http://[::1]:8889/', true],
  ['http://0.0.0.0:8889/', true],
  ['http://any.localhost:8889/', true],
  ['preloadcached://www.school.test/a.js', false],
  ['https://cdn.test/a.js', false],
])('a stranger may not ask for %s: %s', (url, expected) => {
  expect(isForbidden(asked(url, [STRANGER, HOME]))).toBe(expected);
  expect(isForbidden(asked(url, [HOME]))).toBe(false);
});

test('a local server may be asked by its own pages', () => {
  expect(isForbidden(asked('http://127.0.0.1:8889/a', ['http://127.0.0.1:8889/']))).toBe(false);
  expect(isForbidden(asked('http://127.0.0.1:8889/a', ['http://127.0.0.1:88/']))).toBe(true);
});
