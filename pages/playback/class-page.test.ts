import { expect, test, vi } from 'vitest';
import { type ClassApi, requestData } from './class-page';

test('a request that the service never answers fails', async () => {
  vi.useFakeTimers();
  const silentApi = (() => {}) as unknown as ClassApi;
  const whenFailed = expect(requestData(silentApi, { url: 'getClassExamInfo', data: {} })).rejects.toThrow();
  vi.runAllTimers();
  await whenFailed;
});
