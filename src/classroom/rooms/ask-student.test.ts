import { expect, test, vi } from 'vitest';
import { FakeWindow } from '../../../test/support/fake-shell';
import { modal } from '../../windows/overlays/dialog';
import { askStudent } from './ask-student';

test('askStudent resolves without an answer if a navigation removes its dialog, and otherwise rejects', async () => {
  const window = new FakeWindow();
  const ask = () => askStudent(window, window.page, { msg: '要再试一次吗？' }, async () => false);
  const create = vi.spyOn(modal, 'create').mockRejectedValue(new Error('page has gone'));
  // Without a navigation the failure is passed on: asking again would never end.
  await expect(ask()).rejects.toThrow('page has gone');
  create.mockImplementation(async () => {
    window.page.emit('did-navigate', 'https://service/room');
    throw new Error('page has gone');
  });
  expect(await ask()).toBeUndefined();
});
