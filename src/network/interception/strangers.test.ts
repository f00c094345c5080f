import { expect, test } from 'vitest';
import { runtimeConfig } from '../../config';
import type { Page, ResourceType } from '../../shell/types';
import { mayFetch, withoutCookies } from './strangers';

const HOME = `${runtimeConfig.appHost}/student/home`;
const STRANGER = 'https://stranger.test/';

const requestFrom = (
  url: string,
  [frameUrl = '', ...otherUrls]: string[],
  resourceType: ResourceType = 'xhr',
  method = 'GET',
) => ({
  url,
  method,
  resourceType,
  page: {} as Page,
  frame: { isMainFrame: otherUrls.length === 0, url: frameUrl, otherUrls },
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
])('a request from the frames %j as %s with %s is sent with cookies: %s', (frames, type, method, isSent) => {
  expect(withoutCookies(requestFrom(HOME, frames, type, method), {})).toEqual(isSent ? {} : { Cookie: '' });
});

test.each<[frames: string[], url: string, type: ResourceType, isSent: boolean]>([
  [[STRANGER, HOME], 'https://partner.test/', 'xhr', false],
  [['about:srcdoc', STRANGER], 'https://partner.test/', 'image', false],
  [[`blob:${STRANGER}x`], 'https://partner.test/', 'script', false],
  [['https://pay.partner.test/', STRANGER, HOME], 'https://api.partner.test/', 'xhr', true],
  [[STRANGER], 'https://partner.test/', 'subFrame', true],
  [[HOME], 'https://partner.test/', 'xhr', true],
])(
  "a request from the frames %j to %s as %s is sent with the partner's cookies: %s",
  (frames, url, type, isSent) => {
    expect(withoutCookies(requestFrom(url, frames, type), {})).toEqual(isSent ? {} : { Cookie: '' });
  },
);

test.each([
  ['vedozeroz://static/a.js', false],
  ['file:///home/a.png', false],
  ['http://127.0.0.1:8889/a', false],
  ['http://192.168.1.1/', false],
  ['http://[::1]:8889/', false],
  ['http://0.0.0.0:8889/', false],
  ['http://any.localhost.:8889/', false],
  ['http://172.31.0.1/', false],
  ['http://10.cdn.test/a.js', true],
  ['http://localhost.cdn.test/a.js', true],
  ['preloadcached://www.school.test/a.js', true],
  ['https://cdn.test/a.js', true],
])('an untrusted frame may request %s: %s', (url, expected) => {
  expect(mayFetch(requestFrom(url, [STRANGER, HOME]))).toBe(expected);
  expect(mayFetch(requestFrom(url, [HOME]))).toBe(true);
});

test('a local server can be requested only by its own pages', () => {
  expect(mayFetch(requestFrom('http://127.0.0.1:8889/a', ['http://127.0.0.1:8889/']))).toBe(true);
  expect(mayFetch(requestFrom('http://127.0.0.1:8889/a', ['http://127.0.0.1:88/']))).toBe(false);
  expect(mayFetch(requestFrom('http://127.0.0.1:8889/a', ['', 'http://127.0.0.1:8889/'], 'subFrame'))).toBe(
    true,
  );
  expect(mayFetch(requestFrom('http://127.0.0.1:8889/a', ['', 'http://127.0.0.1:88/'], 'subFrame'))).toBe(
    false,
  );
});
