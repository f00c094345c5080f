import { expect, test, vi } from 'vitest';
import type { ShellPage } from './page';
import { Pulse } from './pulse';

test('a page does not count as silent while it waits for its next document', async () => {
  vi.useFakeTimers();
  const page = {
    isWaitingForDocument: false,
    session: { send: () => new Promise(() => {}) },
    emit: () => {},
  };
  const pulse = new Pulse(page as unknown as ShellPage);
  void pulse.check(10_000);
  vi.advanceTimersByTime(3000);
  expect(pulse.silenceMs).toBe(3000);
  page.isWaitingForDocument = true;
  expect(pulse.silenceMs).toBe(0);
  vi.useRealTimers();
});

test.each([
  ['the computer fell asleep gets its time when it wakes up', 3_600_000, 0],
  ['the browser became busy can answer when that has passed the question on', 0, 1000],
])('a page that was at work when %s', async (_name, sleptMs, busyMs) => {
  vi.useFakeTimers();
  let answer = () => {};
  const emit = vi.fn();
  const send = (method: string) =>
    new Promise<void>(resolve => {
      if (method === 'Browser.getVersion') setTimeout(resolve, busyMs);
      else answer = resolve;
    });
  const pulse = new Pulse({ session: { send }, emit, leaveFullScreen() {} } as unknown as ShellPage);
  const whenChecked = pulse.check(10_000);
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + sleptMs);
  await vi.advanceTimersByTimeAsync(10_100 + busyMs);
  // The time asleep is not held against a page that is closed now.
  expect(pulse.silenceMs).toBeLessThan(20_000);
  answer();
  await whenChecked;
  expect(emit).not.toHaveBeenCalled();
  vi.restoreAllMocks();
  vi.useRealTimers();
});
