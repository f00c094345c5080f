import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { FakeWindow } from '../../../test/support/fake-shell';
import { JUDGE, type Outcome } from '../../base/files/program-trial';
import { renderProtocol, runtimeConfig } from '../../config';
import type { Page } from '../../shell/types';
import { excuseEnd, hearTrialCall, startHomeTrial } from './home-trial';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);

const shared = globalThis as { [JUDGE]?: (outcome: Outcome) => void };
const told: Outcome[] = [];

beforeEach(() => {
  told.length = 0;
  shared[JUDGE] = outcome => told.push(outcome);
});
afterAll(() => {
  delete shared[JUDGE];
});

test('a student who closes the client says nothing against it, unless its page was there and did nothing', async () => {
  vi.useFakeTimers();
  startHomeTrial(new FakeWindow());
  excuseEnd();
  expect(told).toEqual(['excused']);
  await vi.advanceTimersByTimeAsync(5000);
  excuseEnd();
  expect(told).toEqual(['excused']);
  vi.useRealTimers();
});

test.each<[page: string, url: string, outcome: Outcome]>([
  ['the home page', 'https://service/student/home?os=stuwin', 'called'],
  ['the one without a network', `${runtimeConfig.appOfflineMainHome}#/nologin`, 'called'],
  ['the one for a service that can not be had', renderProtocol.programError, 'no home'],
])('a new version whose page has called: %s', (_page, url, outcome) => {
  hearTrialCall({ url } as Page);
  expect(told).toEqual([outcome]);
});
