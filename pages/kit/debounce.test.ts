import { expect, test, vi } from 'vitest';
import { debounce, throttleAction } from './debounce';

test.each([
  ['the first', true, ['0', '1160']],
  ['the last', false, ['560', '1160']],
])('of several clicks in quick succession only %s one has an effect', (_, immediate, expected) => {
  vi.useFakeTimers();
  const clickTimes: string[] = [];
  const click = debounce((time: string) => clickTimes.push(time), 500, immediate);
  for (const time of [0, 300, 560, 1160]) setTimeout(() => click(String(time)), time);
  vi.advanceTimersByTime(3000);
  expect(clickTimes).toEqual(expected);
  vi.useRealTimers();
});

test.each([
  [true, ['before', 'after']],
  [false, ['after']],
])('cancelling ends the quiet period (immediate: %s)', (immediate, expected) => {
  vi.useFakeTimers();
  const clicks: string[] = [];
  const click = debounce((clickName: string) => clicks.push(clickName), 500, immediate);
  click('before');
  click.cancel();
  click('after');
  vi.advanceTimersByTime(500);
  expect(clicks).toEqual(expected);
  vi.useRealTimers();
});

test('an action too soon after the last one is refused', async () => {
  vi.useFakeTimers();
  const [act, refuse] = [vi.fn(), vi.fn()];
  const throttled = throttleAction(act, refuse, 500);
  throttled();
  throttled();
  await vi.advanceTimersByTimeAsync(500);
  throttled();
  expect([act.mock.calls.length, refuse.mock.calls]).toEqual([2, [[500]]]);
  vi.useRealTimers();
});
