import { expect, test } from 'vitest';
import { fakeShell } from '../../test/support/fake-shell';
import { BeforeClassBiz } from './home-entry';

test('services start one after the other; one that fails keeps those after it from starting', async () => {
  const startedNames: string[] = [];
  const service = (name: string, start = async () => {}) => ({
    name,
    start: async () => {
      await start();
      startedNames.push(name);
    },
  });
  const failing = service('b', () => Promise.reject(new Error('no')));
  const slow = service('a', () => new Promise(resolve => setTimeout(resolve, 5)));
  await new BeforeClassBiz([slow, service('c'), failing, service('d')]).bootstrap(fakeShell.windows.create());
  expect(startedNames).toEqual(['a', 'c']);
});
