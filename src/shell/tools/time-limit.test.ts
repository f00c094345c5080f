import { afterEach, expect, test, vi } from 'vitest';
import { within } from './time-limit';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test.each([
  ['the computer was awake', 0, null],
  // At its wake-up, the timer runs before the answer is read.
  ['the computer was asleep meanwhile', 3_600_000, 'answer'],
])('an answer that comes after the time limit, when %s', async (_name, sleptMs, expected) => {
  vi.useFakeTimers();
  const answer = new Promise(resolve => setTimeout(resolve, 10_001, 'answer'));
  const result = within(answer, 10_000);
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + sleptMs);
  await vi.advanceTimersByTimeAsync(10_001);
  expect(await result).toBe(expected);
});
