import { expect, test, vi } from 'vitest';
import { debounce } from './debounce';

test.each([
  ['the first', true, ['0', '1160']],
  ['the last', false, ['560', '1160']],
])('of clicks without a pause %s one acts', (_, immediate, expected) => {
  vi.useFakeTimers();
  const acted: string[] = [];
  const click = debounce((at: string) => acted.push(at), 500, immediate);
  for (const at of [0, 300, 560, 1160]) setTimeout(() => click(String(at)), at);
  vi.advanceTimersByTime(3000);
  expect(acted).toEqual(expected);
  vi.useRealTimers();
});
