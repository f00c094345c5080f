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
  expect(pulse.silence).toBe(3000);
  page.isWaitingForDocument = true;
  expect(pulse.silence).toBe(0);
  vi.useRealTimers();
});

test('a page that was at work when the computer fell asleep gets its time when it wakes up', async () => {
  vi.useFakeTimers();
  let answer = () => {};
  const emit = vi.fn();
  const session = { send: () => new Promise<void>(resolve => (answer = resolve)) };
  const pulse = new Pulse({ session, emit, leaveFullScreen() {} } as unknown as ShellPage);
  const checked = pulse.check(10_000);
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + 3_600_000);
  await vi.advanceTimersByTimeAsync(10_000);
  answer();
  await checked;
  expect(emit).not.toHaveBeenCalled();
  vi.restoreAllMocks();
  vi.useRealTimers();
});
