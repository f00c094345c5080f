import { expect, test } from 'vitest';
import { runSteps } from './business-start-up';

test('a step that hangs, fails or throws is given up, and the others run in their order', async () => {
  const startedSteps: string[] = [];
  const step = (name: string, outcome: () => unknown = () => {}, isAwaited = true) => ({
    name,
    isAwaited,
    limitMs: 30,
    run: () => {
      startedSteps.push(name);
      return outcome();
    },
  });
  const finishLate = () =>
    new Promise(resolve => setTimeout(resolve, 5)).then(() => startedSteps.push('slow, done'));

  await runSteps([
    step('slow', finishLate),
    step('hangs', () => new Promise(() => {})),
    step('rejects', () => Promise.reject(new Error('no network'))),
    step('throws', () => {
      throw new Error('no disk');
    }),
    step('not waited for', () => new Promise(() => {}), false),
    step('last'),
  ]);
  expect(startedSteps).toEqual([
    'slow',
    'slow, done',
    'hangs',
    'rejects',
    'throws',
    'not waited for',
    'last',
  ]);
});
