import { expect, test, vi } from 'vitest';
import type { EngineSession } from '../engine/session';
import { MessageLimit } from './message-limit';

test.each([
  ['a page that never stops sending, from which a weak computer receives little', 4, 1],
  ['a game that sends something with each picture', 1, 0],
])('%s: %d in a millisecond', (_, messagesPerMs, callCount) => {
  vi.useFakeTimers();
  const onExceeded = vi.fn();
  const limit = new MessageLimit(onExceeded);
  const session = {} as EngineSession;
  for (let time = 0; time < 40_000; time += 1) {
    limit.note(session, messagesPerMs);
    vi.advanceTimersByTime(1);
  }
  vi.useRealTimers();
  expect(onExceeded).toHaveBeenCalledTimes(callCount);
});
