import { setImmediate as turn } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { asyncPool, handleRetryContainer } from './tasks';

afterEach(() => {
  vi.restoreAllMocks();
});

test.each([
  [2, 2],
  [5, 5],
  [10, 5],
])('a pool with the limit %i runs at most %i of five tasks at once', async (limit, expectedPeak) => {
  let runningCount = 0;
  let peakCount = 0;
  const work = async (item: string, _items: readonly string[], position: number) => {
    peakCount = Math.max(peakCount, ++runningCount);
    for (let turns = 6 - position; turns > 0; turns--) await turn();
    runningCount--;
    return item + position;
  };
  expect(await asyncPool(limit, ['a', 'b', 'c', 'd', 'e'], work)).toEqual(['a1', 'b2', 'c3', 'd4', 'e5']);
  expect(peakCount).toBe(expectedPeak);
});

test('a failed task ends the pool: nothing more is started, nothing is left unhandled', async () => {
  const startedItems: number[] = [];
  const work = async (item: number) => {
    startedItems.push(item);
    await turn();
    throw new Error(`no ${item}`);
  };
  await expect(asyncPool(2, [1, 2, 3, 4], work)).rejects.toThrow('no 1');
  await turn();
  expect(startedItems).toEqual([1, 2]);
  const failAtLast = (item: number) => (item === 3 ? work(item) : item);
  await expect(asyncPool(2, [1, 2, 3], failAtLast)).rejects.toThrow('no 3');
  expect(await asyncPool(2, [], work)).toEqual([]);
});

test.each([
  ['always false', () => false, 3],
  ['throwing', () => Promise.reject(new Error('no')), 3],
  ['true at once', () => true, 1],
  [
    'giving up',
    (bail: (error: unknown) => void) => {
      bail(new Error('enough'));
      return false;
    },
    1,
  ],
])('a container step that is %s is called %s times', async (_name, step, calls) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const task = vi.fn(step);
  expect(await handleRetryContainer(task)).toBe(true);
  expect(task).toHaveBeenCalledTimes(calls);
});
