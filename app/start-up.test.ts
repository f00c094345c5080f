import { expect, test, vi } from 'vitest';
import { dataService } from './data-service';
import { initialize } from './start-up';

test('a set-up step that fails makes initialize() reject, so that the shell does not start', async () => {
  vi.spyOn(dataService, '_bootstrap').mockReturnValue();
  vi.spyOn(process, 'chdir').mockImplementation(() => {
    throw new Error('no such folder');
  });
  await expect(initialize()).rejects.toThrow('no such folder');
});
