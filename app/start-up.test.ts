import { expect, test, vi } from 'vitest';
import { dataService } from './data-service';
import { initialize } from './start-up';

test('a set-up that fails keeps the shell from starting: nobody would answer it', async () => {
  vi.spyOn(dataService, '_bootstrap').mockReturnValue();
  vi.spyOn(process, 'chdir').mockImplementation(() => {
    throw new Error('no such folder');
  });
  await expect(initialize()).rejects.toThrow('no such folder');
});
