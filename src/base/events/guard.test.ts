import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TryCatchLog } from '../log/logger';
import { retry, to } from '../tools/attempts';
import { tryCatchDecorator } from './guard';
import { globalEventHub, IAppGlobalEventEnumV2 } from './lifecycle-hub';

const onFailure = vi.fn();
const logError = vi.fn();
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(TryCatchLog, 'error').mockImplementation(logError);
  globalEventHub.on(IAppGlobalEventEnumV2.CATCH_ERROR_METHOD, onFailure);
});
afterEach(() => {
  globalEventHub.off(IAppGlobalEventEnumV2.CATCH_ERROR_METHOD, onFailure);
  vi.restoreAllMocks();
  onFailure.mockClear();
  logError.mockClear();
});

class Guarded {
  calls = 0;

  constructor(private readonly failureCount: number) {}

  private work(): string {
    if (++this.calls <= this.failureCount) throw new Error(`no ${this.calls}`);
    return `call ${this.calls}`;
  }

  @tryCatchDecorator()
  plain(): string {
    return this.work();
  }

  @tryCatchDecorator(0)
  withDefault(): string | number {
    return this.work();
  }

  @tryCatchDecorator()
  async later(): Promise<string> {
    return this.work();
  }
}

test('a guarded method without a default is tried three times, and then returns undefined', () => {
  expect(new Guarded(1).plain()).toBe('call 2');
  onFailure.mockClear();
  logError.mockClear();
  expect(new Guarded(9).plain()).toBeUndefined();
  expect(onFailure.mock.calls).toEqual([1, 2, 3].map(call => [{ method: 'plain', message: `no ${call}` }]));
  expect(logError.mock.calls.flat()).toEqual([
    ...[1, 2, 3].map(call => `An error occurred in method plain, error detail: no ${call}`),
    'method:plain Exceeded maximum number of retries, giving up!!!',
  ]);
});

test('a guarded method with a default returns it after the first failure, without a report', () => {
  const guarded = new Guarded(1);
  expect([guarded.withDefault(), guarded.calls, onFailure.mock.calls.length]).toEqual([0, 1, 0]);
});

test('a guarded async method is not retried, and its caller gets the rejection', async () => {
  const guarded = new Guarded(9);
  await expect(guarded.later()).rejects.toThrow('no 1');
  expect([guarded.calls, onFailure.mock.calls.length]).toEqual([1, 0]);
});

test('to() resolves to a pair of error and value', async () => {
  const error = new Error('no');
  expect(await to(Promise.resolve(5))).toEqual([null, 5]);
  expect(await to(Promise.reject(error))).toEqual([error, undefined]);
});

test('retry() waits as long as "delay" says, and rejects with the last error', async () => {
  vi.useFakeTimers();
  const work = vi.fn(async (attempt: number) => {
    throw new Error(`no ${attempt}`);
  });
  const start = Date.now();
  const whenSettled = to(retry(work, { maxAttempts: 3, delayMs: failedAttempt => failedAttempt * 1000 }));
  await vi.runAllTimersAsync();
  expect((await whenSettled)[0]?.message).toBe('no 3');
  expect(Date.now() - start).toBe(3000);
  vi.useRealTimers();
});
