import { expect, test, vi } from 'vitest';

const httpRequst = vi.fn(async (_: unknown) => ({ errNo: 1 }));
const createSheet = (uid: number) => ({
  answerId: `${uid}-1-7`,
  interactId: 7,
  value: 1,
  progress: 'waiting',
});
const storedSheets = [createSheet(21), createSheet(22)];
const feStorageLocalData = async () => ({ data: { data: storedSheets } });
vi.mock('./container', () => ({ getHost: () => ({ httpRequst, feStorageLocalData }) }));

test('an answer that was left unsent without a network is sent once, while its student is signed in', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('removeEventListener', () => {});
  const { sendUnsentAnswers } = await import('./answers');
  void sendUnsentAnswers(['choice'], 21);
  await vi.advanceTimersByTimeAsync(5000);
  expect(httpRequst).toHaveBeenCalledTimes(1);
  httpRequst.mockResolvedValue({ errNo: 0 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(httpRequst).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
