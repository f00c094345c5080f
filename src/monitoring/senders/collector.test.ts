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

test('each report that the collector never answers holds up the next one for ten seconds', async () => {
  vi.useFakeTimers();
  const outcome = { onSuccess: vi.fn(), onRefusal: vi.fn(), onFailure: vi.fn() };
  const send = () => postReport(REPORT_KINDS.performance, {}, outcome);
  vi.mocked(netRequest).mockResolvedValue({ ok: true, text: async () => '' } as never);
  await send();
  vi.mocked(netRequest)
    .mockReset()
    .mockReturnValue(new Promise(() => {}));
  for (let count = 0; count < 50; count++) void send();
  for (const sentCount of [20, 21, 22]) {
    await vi.advanceTimersByTimeAsync(9000);
    expect(netRequest).toHaveBeenCalledTimes(sentCount);
    await vi.advanceTimersByTimeAsync(1000);
  }
  vi.useRealTimers();
});
