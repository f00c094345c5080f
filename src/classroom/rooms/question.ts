import { inBackground } from '../../base/log/background';
import { sleep } from '../../base/tools/tasks';
import { serve } from '../../network/serve-channels';
import { messages, windows } from '../../shell';
import type { Window } from '../../shell/types';
import { IpcRenderUIDialogEvent } from '../../vocabulary';
import { type DialogOptions, dialogMessages } from '../../vocabulary/contracts/overlays';
import { modal } from '../../windows';

/** How often to look whether the question is still one (ms). */
const LOOK_AGAIN = 500;

/**
 * Asks the student in a dialog over a window whose own page can't. Answers whether he confirmed; nothing when the
 * question has gone without an answer: the window has closed, or its page or a view in it has come after all.
 */
export async function ask(
  window: Window,
  options: DialogOptions,
  isDrawn: () => Promise<boolean>,
): Promise<boolean | undefined> {
  const asker = { page: window.page, window };
  let hasCome = false;
  let close = () => {};
  const stopWaiting = window.page.once('dom-ready', () => {
    hasCome = true;
    close();
  });
  const id = await modal.create(asker, options).catch(error => {
    stopWaiting();
    throw error;
  });
  const dialog = id === undefined ? null : windows.pageById(id);
  if (!dialog) return undefined;
  return new Promise(resolve => {
    const stop = serve(messages, dialogMessages, {
      renderUIDialogEvent: ({ page }, button) => {
        if (page !== dialog) return;
        resolve(button === IpcRenderUIDialogEvent.ConfirmBtnClick);
        modal.destroy(asker, dialog.id);
      },
    });
    const showsRoom = () => window.views.some(({ page }) => page !== dialog && !page.isLoading);
    let isOpen = true;
    dialog.once('destroyed', () => {
      isOpen = false;
      stop();
      stopWaiting();
      resolve(undefined);
    });
    close = () => modal.destroy(asker, dialog.id);
    if (hasCome) close();
    const watch = async () => {
      while (isOpen) {
        await sleep(LOOK_AGAIN);
        if (isOpen && (showsRoom() || (await isDrawn()))) return close();
      }
    };
    inBackground('question over a room', watch());
  });
}
