import { setImmediate as turn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { AsyncSeriesTask } from './tasks';

test('a series runs one task after the other, also those that come while it runs', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const series = new AsyncSeriesTask();
  const steps: string[] = [];
  series.add('a', async () => {
    await turn();
    steps.push(`a, current ${series.currTask?.name}`);
    series.add('c', () => steps.push('c'));
  });
  series.add('b', () => {
    steps.push('b');
    throw new Error('no');
  });
  const firstRun = series.run();
  expect(await series.run()).toBe(false);
  expect(await firstRun).toBe(true);
  expect(steps).toEqual(['a, current a', 'b', 'c']);
  expect([series.isRunning, series.currTask]).toEqual([false, undefined]);
});
