import { expect, test, vi } from 'vitest';
import type { IpcRenderUIDialogEvent } from '../../../vocabulary/channels';
import { createNativeUi } from './native-ui';

/** A window in which overlays open when the test says so. */
function openPage() {
  const finishOpening: ((id: number) => void)[] = [];
  const closeRequests: [string, number][] = [];
  const listeners = new Set<(button: IpcRenderUIDialogEvent, dialogId: number) => void>();
  const clientUI = createNativeUi({
    request: ((channel: string, value: number) =>
      channel.endsWith('Create')
        ? new Promise(resolve => finishOpening.push(resolve))
        : closeRequests.push([channel, value])) as never,
    on: (_channel, listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
  const click = async (button: IpcRenderUIDialogEvent, dialogId: number) => {
    for (const listener of [...listeners]) listener(button, dialogId);
    await settle();
  };
  return { clientUI, finishOpening, closeRequests, click, listeners };
}
const settle = () => new Promise(resolve => setTimeout(resolve));

test('each of two dialogs acts on its own buttons', async () => {
  const { clientUI, finishOpening, closeRequests, click, listeners } = openPage();
  const onClick = vi.fn();
  clientUI.dialog({ msg: 'one', confirmBtn: { onClick } });
  clientUI.dialog({ msg: 'two' });
  finishOpening[0]!(11);
  finishOpening[1]!(12);
  await click('confirmBtnClick', 12);
  expect(onClick).not.toHaveBeenCalled();
  expect(closeRequests).toEqual([['UICallDialogDestroy', 12]]);
  // Only some dialogs have a button in their corner.
  await click('rightCloseBtnClick', 11);
  await click('confirmBtnClick', 11);
  expect(onClick).toHaveBeenCalledOnce();
  onClick.mock.calls[0]![0]();
  await settle();
  expect(closeRequests).toHaveLength(2);
  expect(listeners.size).toBe(0);
});

test('a dialog button for which the page has set no handler closes the dialog', async () => {
  const { clientUI, finishOpening, closeRequests, click } = openPage();
  clientUI.dialog({ type: 2, confirmBtn: null as never, rightCloseBtn: null as never });
  clientUI.dialog({ type: 2, confirmBtn: null as never, rightCloseBtn: null as never });
  finishOpening[0]!(11);
  finishOpening[1]!(12);
  await click('confirmBtnClick', 11);
  await click('rightCloseBtnClick', 12);
  expect(closeRequests.map(([, dialog]) => dialog)).toEqual([11, 12]);
});

test('a toast that is closed before it has appeared is removed when it appears', async () => {
  const { clientUI, finishOpening, closeRequests } = openPage();
  const toast = clientUI.toast('你好');
  toast.close();
  toast.close();
  finishOpening[0]!(7);
  await settle();
  expect(closeRequests).toEqual([['UICallToastDestroy', 7]]);
});
