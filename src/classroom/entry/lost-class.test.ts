import { afterEach, expect, test, vi } from 'vitest';
import { created, FakeWindow, resetFakeShell } from '../../../test/support/fake-shell';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { isHomeAlone, lostClass } from './lost-class';

const ROOM_REQUEST = ['window', { enter: 'https://velmora-class.example' }];
const MINUTE_MS = 60_000;

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  ['the same student gets the class back a moment later', 7, 1, ROOM_REQUEST],
  ['the same student does not get the class back 40 minutes later', 7, 40, undefined],
  ['another student does not get the class', 8, 1, undefined],
])('after a crash of the browser %s', (_who, uid, minutes, expected) => {
  const store = new Map<string, unknown>();
  vi.spyOn(localData, 'get').mockImplementation(key => store.get(key));
  vi.spyOn(localData, 'set').mockImplementation((key, value) => void store.set(key, value));
  vi.spyOn(localData, 'del').mockImplementation(key => void store.delete(key));
  vi.useFakeTimers();
  appState.setState(STATE.USER.UID, 7);
  lostClass.remember(ROOM_REQUEST);
  vi.advanceTimersByTime(minutes * MINUTE_MS);
  appState.setState(STATE.USER.UID, uid);
  // Read twice: if the client ends on the way back, its next start must find the class again.
  expect([lostClass.read(), lostClass.read()]).toEqual([expected, expected]);
  lostClass.forget();
  expect(lostClass.read()).toBeUndefined();
});

test.each([
  ['counts as alone when the other window closes soon', 500, true],
  ['does not count as alone while a classroom stays open', 60_000, false],
])('the home window %s', async (_what, closesAfterMs, expected) => {
  vi.useFakeTimers();
  resetFakeShell();
  const otherWindow = new FakeWindow();
  created.windows.push(new FakeWindow(), otherWindow);
  setTimeout(() => otherWindow.destroy(), closesAfterMs);
  let isAlone: boolean | undefined;
  void isHomeAlone().then(answer => {
    isAlone = answer;
  });
  await vi.advanceTimersByTimeAsync(400);
  expect(isAlone).toBeUndefined();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(isAlone).toBe(expected);
});
