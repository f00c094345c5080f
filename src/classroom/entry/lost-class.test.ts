import { afterEach, expect, test, vi } from 'vitest';
import { FakeWindow, made, resetFakeShell } from '../../../test/support/fake-shell';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { isHomeAlone, lostClass } from './lost-class';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);

const ROOM = ['window', { enter: 'https://velmora-class.example' }];
const MINUTE = 60_000;

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  ['the same student, a moment later', 7, 1, ROOM],
  ['the same student, after his lunch', 7, 40, undefined],
  ['another student', 8, 1, undefined],
])('a class that was lost with the browser: %s', (_who, uid, minutes, expected) => {
  const store = new Map<string, unknown>();
  vi.spyOn(localData, 'get').mockImplementation(key => store.get(key));
  vi.spyOn(localData, 'set').mockImplementation((key, value) => void store.set(key, value));
  vi.spyOn(localData, 'del').mockImplementation(key => void store.delete(key));
  vi.useFakeTimers();
  appState.setState(STATE.USER.UID, 7);
  lostClass.remember(ROOM);
  vi.advanceTimersByTime(minutes * MINUTE);
  appState.setState(STATE.USER.UID, uid);
  // Whatever ends the client on the way back, the next one leads there again.
  expect([lostClass.read(), lostClass.read()]).toEqual([expected, expected]);
  lostClass.forget();
  expect(lostClass.read()).toBeUndefined();
});

test.each([
  ['goes as usual', 500, true],
  ['is a room that the student has entered', 60_000, false],
])('the way back to a lost class begins at home alone: the other window %s', async (_what, time, isAlone) => {
  vi.useFakeTimers();
  resetFakeShell();
  const other = new FakeWindow();
  made.windows.push(new FakeWindow(), other);
  setTimeout(() => other.destroy(), time);
  let isFree: boolean | undefined;
  void isHomeAlone().then(answer => {
    isFree = answer;
  });
  await vi.advanceTimersByTimeAsync(400);
  expect(isFree).toBeUndefined();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(isFree).toBe(isAlone);
});
