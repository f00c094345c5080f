import { afterEach, expect, test, vi } from 'vitest';
import { makeMessageLimit } from './host-page-parts';

afterEach(() => void vi.useRealTimers());

test.each([
  [900, false],
  [3000, true],
])('a page that sends %i messages a second without end is reported: %s', (rate, isReported) => {
  vi.useFakeTimers();
  const onExceeded = vi.fn();
  const isTooMuch = makeMessageLimit(onExceeded);
  for (let second = 0; second < 60; second++) {
    for (let sent = 0; sent < rate; sent++) isTooMuch(7, 'https://stranger.example');
    // Another page isn't blamed for it.
    expect(isTooMuch(8, '')).toBe(false);
    vi.advanceTimersByTime(1001);
  }
  expect(onExceeded.mock.calls.length > 0).toBe(isReported);
});
