import { expect, test } from 'vitest';
import { ShellCookies } from '../base/http/cookies';
import { appState, STATE } from '../base/store/state-hub';
import type { Cookie } from '../shell/types';
import { handleSameSite, mergeCookieText, SessionHandle } from './session-cookies';

/** A store in which every host has the given cookies. */
function createCookieStore(...sessions: Cookie[]) {
  const writtenCookies: (string | undefined)[][] = [];
  const cookies = new ShellCookies({
    get: async () => [{ name: 'other', value: 'x' }, ...sessions],
    set: async ({ url, domain, value, sameSite }) => {
      writtenCookies.push([url, domain, value, sameSite]);
    },
    remove: async () => {},
    clear: async () => {},
    flush: async () => {},
  });
  return { cookies, writtenCookies };
}

test.each([
  ['RIROVO=a;__tips__=1', 'RIROVO=b', 'RIROVO=b;__tips__=1'],
  ['RIROVO=a', '__tips__=1', 'RIROVO=a;__tips__=1'],
  ['RIROVO=a', ' RIROVO=b=c==; ;', 'RIROVO=b=c=='],
])('cookie text "%s" with "%s" becomes "%s"', (currentText, addedText, mergedText) => {
  expect(mergeCookieText(currentText, addedText)).toBe(mergedText);
});

test('a sign-in without a session value takes that of the home page, not an older one of its domain', async () => {
  const older = { name: 'RIROVO', value: 'older', domain: '.velmora.example' };
  const { cookies } = createCookieStore(older, { name: 'RIROVO', value: 's=1' });
  await new SessionHandle(cookies).handleLogined('');
  expect(appState.getState(STATE.USER.COOKIE)).toBe('RIROVO=s=1');
});

test.each([
  [
    'https://www.velmora-school.example',
    ['velmora-class.example', 'velmora.example', 'velmora-school.example'],
  ],
  ['https://class.school.com.cn', ['school.com.cn']],
  ['http://127.0.0.1:4000', ['127.0.0.1']],
])('the session cookie of %s is allowed in cross-site requests to %j', async (origin, domains) => {
  const { cookies, writtenCookies } = createCookieStore({ name: 'RIROVO', value: 's', sameSite: 'lax' });
  await handleSameSite(origin, cookies);
  expect(writtenCookies.map(([, domain]) => domain)).toEqual(domains);
  expect(
    writtenCookies.every(([, , value, sameSite]) => value === 's' && sameSite === 'no_restriction'),
  ).toBe(true);
});

test('a session cookie that is already allowed in cross-site requests is not written again', async () => {
  const { cookies, writtenCookies } = createCookieStore({
    name: 'RIROVO',
    value: 's',
    domain: '.velmora.example',
    sameSite: 'no_restriction',
  });
  await handleSameSite('https://www.velmora.example', cookies);
  expect(writtenCookies).toEqual([]);
});
