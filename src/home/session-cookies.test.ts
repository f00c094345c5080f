import { expect, test } from 'vitest';
import { ShellCookies } from '../base/http/cookies';
import { appState, STATE } from '../base/store/state-hub';
import type { Cookie } from '../shell/types';
import { handleSameSite, mergeCookieText, SessionHandle } from './session-cookies';

/** A store with the given cookies. Those without a domain are sent to every host. */
function createCookieStore(...sessions: Cookie[]) {
  const writtenCookies: (string | undefined)[][] = [];
  const cookies = new ShellCookies({
    get: async ({ url }) => [
      { name: 'other', value: 'x' },
      ...sessions.filter(({ domain = '.' }) =>
        url?.endsWith(domain.startsWith('.') ? domain.slice(1) : `//${domain}`),
      ),
    ],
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
  const domain = origin.replace(/^https?:\/\//, '');
  const { cookies, writtenCookies } = createCookieStore({
    name: 'RIROVO',
    value: 's',
    domain,
    sameSite: 'lax',
  });
  await handleSameSite(origin, cookies);
  expect(writtenCookies.map(([, domain]) => domain)).toEqual(domains);
  expect(
    writtenCookies.every(([, , value, sameSite]) => value === 's' && sameSite === 'no_restriction'),
  ).toBe(true);
});

test.each([
  ['www.velmora.example', true],
  ['.velmora.example', false],
])(
  "after a sign-in with a session of %s, the client knows whether it is the host's own",
  async (domain, isOwn) => {
    appState.setState(STATE.USER.HAS_HOST_SESSION, !isOwn);
    const { cookies } = createCookieStore({ name: 'RIROVO', value: 's', domain });
    await handleSameSite('https://www.velmora.example', cookies);
    expect(appState.getState(STATE.USER.HAS_HOST_SESSION)).toBe(isOwn);
  },
);

test.each([
  ['www.velmora.example', [2, 2, 1], ['velmora-school.example']],
  ['www.velmora-school.example', [1, 1, 2], ['velmora-class.example', 'velmora.example']],
])(
  'session cookies that are already allowed in cross-site requests are only prolonged, with the home page on %s',
  async (homeHost, ends, writtenDomains) => {
    const { cookies, writtenCookies } = createCookieStore(
      ...['.velmora-class.example', '.velmora.example', '.velmora-school.example'].map(
        (domain, index): Cookie => ({
          ...{ name: 'RIROVO', value: 's', domain, sameSite: 'no_restriction' },
          expirationDate: ends[index],
        }),
      ),
    );
    await handleSameSite(`https://${homeHost}`, cookies);
    expect(writtenCookies.map(([, domain]) => domain)).toEqual(writtenDomains);
  },
);
