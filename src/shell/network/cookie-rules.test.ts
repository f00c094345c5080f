import { expect, test } from 'vitest';
import { isInDomain, isSentTo, parseCookieLine } from './cookie-rules';

const NOW_SECONDS = Date.now() / 1000;

test.each([
  ['a=b=c; Path=/x; HttpOnly', { name: 'a', value: 'b=c', path: '/x', httpOnly: true }],
  ['a=1; SameSite=Strict', { path: '/room', sameSite: 'None', secure: true }],
  ['a=1; Domain=school.test', { domain: '.school.test' }],
  ['a=; Max-Age=0', { expires: 1 }],
  ['a=; Expires=Thu, 01 Jan 1970 00:00:00 GMT', { expires: 1 }],
])('the cookie line "%s" is stored so that a view sends the cookie again', (line, expected) => {
  expect(parseCookieLine(line, 'https://www.school.test/room/1')).toMatchObject(expected);
});

test('lifetimes of cookies are kept, and cookies of http addresses lose Secure and SameSite', () => {
  expect(parseCookieLine('a=1; Max-Age=60', 'https://a.test/')?.expires).toBeCloseTo(NOW_SECONDS + 60, -1);
  expect(parseCookieLine('a=1', 'https://a.test/')).not.toHaveProperty('expires');
  expect(parseCookieLine('a=1; SameSite=None; Secure', 'http://a.test/')).not.toHaveProperty('sameSite');
  expect(parseCookieLine('a=1; SameSite=None; Secure', 'http://a.test/')?.secure).toBe(false);
  expect(parseCookieLine('', 'https://a.test/')).toBeNull();
});

test('a session of a week lasts a week, even if our clock is three months ahead', () => {
  const [weekSeconds, aheadSeconds] = [7 * 86_400, 90 * 86_400];
  const dateAt = (seconds: number) => new Date(seconds * 1000).toUTCString();
  const line = `a=1; Expires=${dateAt(NOW_SECONDS - aheadSeconds + weekSeconds)}`;
  const { expires } = parseCookieLine(line, 'https://a.test/', true, dateAt(NOW_SECONDS - aheadSeconds))!;
  expect(expires).toBeCloseTo(NOW_SECONDS + weekSeconds, -1);
});

test.each([
  ['school.test', true],
  ['www.school.test', true],
  ['a.www.school.test', false],
  ['service.test', false],
  ['test', false],
  [Buffer.from('学校.test').toString('latin1'), false],
])('www.school.test may set cookies for %s: %s', (domain, isAllowed) => {
  expect(parseCookieLine(`a=1; Domain=${domain}`, 'https://www.school.test/') !== null).toBe(isAllowed);
});

const cookie = { name: 'a', value: '1', domain: '.school.test', path: '/room', secure: true };

test.each([
  ['https://www.school.test/room/1', {}, true],
  ['https://school.test/room', {}, true],
  ['https://school.test/roommate', {}, false],
  ['https://notschool.test/room', {}, false],
  ['http://school.test/room', {}, false],
  ['http://school.test/room', { secure: false }, true],
  ['https://www.school.test/room', { domain: 'school.test' }, false],
])('a request to %s sends the cookie with the change %o: %s', (url, change, isSent) => {
  expect(isSentTo({ ...cookie, ...change }, url)).toBe(isSent);
});

test('isInDomain accepts cookies of a domain and of all its subdomains', () => {
  expect(isInDomain(cookie, 'school.test')).toBe(true);
  expect(isInDomain({ ...cookie, domain: 'www.school.test' }, '.school.test')).toBe(true);
  expect(isInDomain({ ...cookie, domain: 'notschool.test' }, 'school.test')).toBe(false);
});
