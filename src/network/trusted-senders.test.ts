import { pathToFileURL } from 'node:url';
import { afterEach, expect, test, vi } from 'vitest';
import { apis, endpoints, runtimeConfig, STATIC_PATH } from '../config';
import { ruleStore } from './rules/double-cloud-core';
import { isServicePage, isTrusted } from './trusted-senders';

vi.mock('../shell', async () => (await import('../../test/support/fake-shell')).fakeShell);

const setTrusted = (trustedOrigins?: string[]) => Object.assign(endpoints, { trustedOrigins });
afterEach(() => void setTrusted());

const HOME = `${runtimeConfig.appHost}/student/home?a=1`;

test.each([
  [HOME, true, true, true],
  [HOME, false, false, true],
  [`${apis.DREM}/any`, true, true, true],
  ['vedozeroz://dist-render/render/pages/programError/index.html', true, true, true],
  [pathToFileURL(`${STATIC_PATH}/clientUI/a.html`).href, true, true, true],
  // Fetched courseware calls, and starts nothing.
  ['file:///tmp/courseware/index.html', true, false, true],
  ['qelliveprotocol://c/courseware/index.html', true, false, true],
  [HOME.replace('https', 'http'), true, false, false],
  [HOME.replace('www.', 'other.'), true, false, true],
  ['https://stranger.example/?from=https://api.velmora.example', true, false, false],
  ['about:blank', true, false, false],
  ['chrome-error://chromewebdata/', true, false, false],
  ['data:text/html,hello', true, false, false],
  ['', true, false, false],
])('%s (main frame: %s) may start programs: %s, may call: %s', (url, isMainFrame, trusted, service) => {
  const sender = { frame: { url, isMainFrame } };
  expect([isTrusted(sender), isServicePage(sender)]).toEqual([trusted, service]);
});

test('an entry without an origin lets nobody in', () => {
  setTrusted(['partner.example', 'client://pages', 'https://partner.example']);
  const mayStart = (url: string) => isTrusted({ frame: { url, isMainFrame: true } });
  expect(['about:blank', '', 'data:,a', 'https://partner.example/a'].map(mayStart)).toEqual([
    false,
    false,
    false,
    true,
  ]);
});

test('a home page that the request rules have moved to another host is still the home page', () => {
  const { protocol } = new URL(runtimeConfig.appHost);
  const moved = { frame: { url: `${protocol}//spare.example/student/home`, isMainFrame: true } };
  // The store outlives a test run.
  ruleStore.write('[]');
  expect(isTrusted(moved)).toBe(false);
  ruleStore.write(JSON.stringify([{ cfg: [{ domain: 'spare.example', patterns: ['/student/'] }] }]));
  expect(isTrusted(moved)).toBe(true);
});
