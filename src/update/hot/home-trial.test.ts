import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { created, FakeWindow, fakeShell, resetFakeShell } from '../../../test/support/fake-shell';
import { type Outcome, REPORT_FUNCTION } from '../../base/files/program-trial';
import { renderProtocol, runtimeConfig } from '../../config';
import type { Page } from '../../shell/types';
import { quitTrialWithoutWindow, reportTrialCall, reportTrialQuit, startHomeTrial } from './home-trial';

const shared = globalThis as { [REPORT_FUNCTION]?: (outcome: Outcome) => void };
const outcomes: Outcome[] = [];

beforeEach(() => {
  resetFakeShell();
  outcomes.length = 0;
  shared[REPORT_FUNCTION] = outcome => outcomes.push(outcome);
});
afterAll(() => {
  delete shared[REPORT_FUNCTION];
});

test('a new version that opens no window within ten seconds has failed', async () => {
  vi.useFakeTimers();
  quitTrialWithoutWindow();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([outcomes, created.quits]).toEqual([['failed'], 1]);
  vi.useRealTimers();
});

test('quitting before the home page has called counts as "no home", but not after five silent seconds', async () => {
  vi.useFakeTimers();
  startHomeTrial(new FakeWindow());
  reportTrialQuit();
  expect(outcomes).toEqual(['no home']);
  await vi.advanceTimersByTimeAsync(5000);
  reportTrialQuit();
  expect(outcomes).toEqual(['no home']);
  vi.useRealTimers();
});

test('a page of another host in place of the home page counts as "no home", not as a failure', () => {
  const window = new FakeWindow();
  startHomeTrial(window);
  window.page.url = 'https://elsewhere.example/maintenance';
  window.page.emit('did-finish-load');
  expect(outcomes).toEqual(['no home']);
});

test('a new version without a home window has failed, and quits, unless it is quitting already', () => {
  vi.spyOn(fakeShell.application, 'isQuitting', 'get').mockReturnValueOnce(true);
  startHomeTrial(undefined);
  expect(outcomes).toEqual([]);
  startHomeTrial(undefined);
  expect(outcomes).toEqual(['failed']);
  expect(created.quits).toBe(1);
});

test.each<[page: string, url: string, outcome: Outcome]>([
  ['the home page', 'https://service/student/home?os=stuwin', 'called'],
  ['the offline page', `${runtimeConfig.appOfflineMainHome}#/nologin`, 'called'],
  ['the error page', renderProtocol.programError, 'no home'],
])('a call of %s (%s) counts as "%s"', (_page, url, outcome) => {
  reportTrialCall({ url } as Page);
  expect(outcomes).toEqual([outcome]);
});

test('closing the client on its home page does not count against a new version', () => {
  reportTrialCall({ url: 'https://service/student/home' } as Page);
  reportTrialQuit();
  expect(outcomes).toEqual(['called', 'excused']);
});
