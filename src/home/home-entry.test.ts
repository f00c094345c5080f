import { expect, test, vi } from 'vitest';
import { fakeShell } from '../../test/support/fake-shell';
import { shellCookies } from '../base/http/cookies';
import { appState, STATE } from '../base/store/state-hub';
import { apis } from '../config';
import { SESSION_COOKIE } from '../vocabulary';
import { BeforeClassBiz, BeforeZozodAddex } from './home-entry';
import { windowAdapter } from './window-adapter';

test('services start one after the other; one that fails keeps those after it from starting', async () => {
  const startedNames: string[] = [];
  const service = (name: string, start = async () => {}) => ({
    name,
    start: async () => {
      await start();
      startedNames.push(name);
    },
  });
  const failing = service('b', () => Promise.reject(new Error('no')));
  const slow = service('a', () => new Promise(resolve => setTimeout(resolve, 5)));
  await new BeforeClassBiz([slow, service('c'), failing, service('d')]).bootstrap(fakeShell.windows.create());
  expect(startedNames).toEqual(['a', 'c']);
});

test("at its start, the client knows that the home page's host has set the last session for itself", async () => {
  vi.spyOn(windowAdapter, 'beforeClassWindow').mockReturnValue();
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(undefined);
  vi.spyOn(shellCookies, 'get').mockImplementation(async url => [
    { name: SESSION_COOKIE, value: 'copy', domain: '.velmora.example' },
    ...(url === apis.DREM ? [{ name: SESSION_COOKIE, value: 's', domain: new URL(url).hostname }] : []),
  ]);
  await new BeforeZozodAddex().bootstrap();
  await expect.poll(() => appState.getState(STATE.USER.HAS_HOST_SESSION)).toBe(true);
});
