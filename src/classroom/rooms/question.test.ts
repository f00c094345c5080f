import { expect, test, vi } from 'vitest';
import { FakeWindow } from '../../../test/support/fake-shell';
import { modal } from '../../windows/overlays/dialog';
import { ask } from './question';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);

test("a question that the engine's page for a failed load takes away as it comes can be asked again", async () => {
  const window = new FakeWindow();
  const question = () => ask(window, window.page, { msg: '要再试一次吗？' }, async () => false);
  const create = vi.spyOn(modal, 'create').mockRejectedValue(new Error('page has gone'));
  // Asking again would never end.
  await expect(question()).rejects.toThrow('page has gone');
  create.mockImplementation(async () => {
    window.page.emit('did-navigate', 'https://service/room');
    throw new Error('page has gone');
  });
  expect(await question()).toBeUndefined();
});
