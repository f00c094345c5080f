import { expect, test, vi } from 'vitest';

const httpRequst = vi.fn(async (_: unknown) => ({ errNo: 1 }));
const left = [{ answerId: 'a', interactId: 7, value: 1, progress: 'waiting' }];
const feStorageLocalData = async () => ({ data: { data: left } });
vi.mock('./container', () => ({ host: () => ({ httpRequst, feStorageLocalData }) }));

test('an answer that was left unsent without a network is sent once when there is one again', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('removeEventListener', () => {});
  const { sendLeftAnswers } = await import('./answers');
  void sendLeftAnswers(['choice']);
  await vi.advanceTimersByTimeAsync(5000);
  expect(httpRequst).toHaveBeenCalledTimes(1);
  httpRequst.mockResolvedValue({ errNo: 0 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(httpRequst).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
