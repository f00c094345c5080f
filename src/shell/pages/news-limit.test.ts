import { expect, test, vi } from 'vitest';
import type { EngineSession } from '../engine/session';
import { NewsLimit } from './news-limit';

test.each([
  ['a page without end, of which a weak computer hears little', 4, 1],
  ['a game that tells something with each picture', 1, 0],
])('%s: %d in a millisecond', (_, news, ended) => {
  vi.useFakeTimers();
  const exceeded = vi.fn();
  const limit = new NewsLimit(exceeded);
  const session = {} as EngineSession;
  for (let time = 0; time < 40_000; time += 1) {
    limit.note(session, news);
    vi.advanceTimersByTime(1);
  }
  vi.useRealTimers();
  expect(exceeded).toHaveBeenCalledTimes(ended);
});
