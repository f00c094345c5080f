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
