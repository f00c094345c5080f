import { expect, test, vi } from 'vitest';
import { netRequest } from '../../base/http/net-request';
import { postReport, REPORT_KINDS } from './collector';

vi.mock('../../base/http/net-request', () => ({ netRequest: vi.fn() }));

test('one report is sent at a time until the collector answers, then at most 20, and all of them despite failures', async () => {
  let activeCount = 0;
  let maxActiveCount = 0;
  vi.mocked(netRequest).mockImplementation(async (_address, options) => {
    maxActiveCount = Math.max(maxActiveCount, ++activeCount);
    await new Promise(setImmediate);
    activeCount--;
    const { index } = JSON.parse(String(options!.body));
    if (index % 3 === 0) throw new Error('no network');
    return { ok: index % 3 === 1, text: async () => '' } as never;
  });
  const outcome = { onSuccess: vi.fn(), onRefusal: vi.fn(), onFailure: vi.fn() };
  const send = (index: number) => postReport(REPORT_KINDS.signal, { index }, outcome);
  await Promise.all([0, 3, 6].map(send));
  expect(maxActiveCount).toBe(1);
  await Promise.all(Array.from({ length: 3000 }, (_, index) => send(index)));
  expect(Object.values(outcome).map(({ mock }) => mock.calls.length)).toEqual([1000, 1000, 1003]);
  expect(maxActiveCount).toBe(20);
});
