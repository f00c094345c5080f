import { expect, test, vi } from 'vitest';
import type { IpcRenderUIDialogEvent } from '../../../vocabulary/channels';
import { createNativeUi } from './native-ui';

/** A window in which overlays open when the test says so. */
function openPage() {
  const opening: ((id: number) => void)[] = [];
  const closed: [string, number][] = [];
  const listeners = new Set<(button: IpcRenderUIDialogEvent, dialog: number) => void>();
  const clientUI = createNativeUi({
    request: ((channel: string, value: number) =>
      channel.endsWith('Create')
        ? new Promise(resolve => opening.push(resolve))
        : closed.push([channel, value])) as never,
    on: (_channel, listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  const click = async (button: IpcRenderUIDialogEvent, dialog: number) => {
    for (const listener of [...listeners]) listener(button, dialog);
    await settled();
  };
  return { clientUI, opening, closed, click, listeners };
}
const settled = () => new Promise(resolve => setTimeout(resolve));

test('each of two dialogs acts on its own buttons', async () => {
  const { clientUI, opening, closed, click, listeners } = openPage();
  const onClick = vi.fn();
  clientUI.dialog({ msg: 'one', confirmBtn: { onClick } });
  clientUI.dialog({ msg: 'two' });
  opening[0]!(11);
  opening[1]!(12);
  await click('confirmBtnClick', 12);
  expect(onClick).not.toHaveBeenCalled();
  expect(closed).toEqual([['UICallDialogDestroy', 12]]);
  // Only some dialogs have a button in their corner.
  await click('rightCloseBtnClick', 11);
  await click('confirmBtnClick', 11);
  expect(onClick).toHaveBeenCalledOnce();
  onClick.mock.calls[0]![0]();
  await settled();
  expect(closed).toHaveLength(2);
  expect(listeners.size).toBe(0);
});

test('a dialog button for which the page has set no handler closes the dialog', async () => {
  const { clientUI, opening, closed, click } = openPage();
  clientUI.dialog({ type: 2, confirmBtn: null as never, rightCloseBtn: null as never });
  clientUI.dialog({ type: 2, confirmBtn: null as never, rightCloseBtn: null as never });
  opening[0]!(11);
  opening[1]!(12);
  await click('confirmBtnClick', 11);
  await click('rightCloseBtnClick', 12);
  expect(closed.map(([, dialog]) => dialog)).toEqual([11, 12]);
});

test('a toast that is closed before it has appeared is removed when it appears', async () => {
  const { clientUI, opening, closed } = openPage();
  const toast = clientUI.toast('你好');
  toast.close();
  toast.close();
  opening[0]!(7);
  await settled();
  expect(closed).toEqual([['UICallToastDestroy', 7]]);
});
