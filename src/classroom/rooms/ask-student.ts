import { inBackground } from '../../base/log/background';
import { sleep } from '../../base/tools/tasks';
import { serve } from '../../network/serve-channels';
import { messages, windows } from '../../shell';
import type { Page, Window } from '../../shell/types';
import { IpcRenderUIDialogEvent } from '../../vocabulary';
import { type DialogOptions, dialogMessages } from '../../vocabulary/contracts/overlays';
import { modal } from '../../windows/overlays/dialog';

/** How often to check whether the question is still needed. */
const CHECK_INTERVAL_MS = 500;

/** The questions that are open, by the page that they are about. */
const openQuestions = new WeakMap<Page, Promise<unknown>>();

/** Asks one question about a page at a time. If another one is open, waits for its end and resolves to undefined. */
export async function askStudent(...question: Parameters<typeof showQuestion>): Promise<boolean | undefined> {
  const [, page] = question;
  const earlierQuestion = openQuestions.get(page);
  if (earlierQuestion) {
    await earlierQuestion.catch(() => {});
    return undefined;
  }
  const whenAnswered = showQuestion(...question).finally(() => openQuestions.delete(page));
  openQuestions.set(page, whenAnswered);
  return whenAnswered;
}

/**
 * Asks the student what to do about a room's page that hangs or hasn't come. Resolves to whether the student confirmed,
 * or to undefined when the question isn't needed any more: the page, or a view over it, has come, or the page has gone.
 */
async function showQuestion(
  window: Window,
  page: Page,
  options: DialogOptions,
  isPageUsable: () => Promise<boolean>,
): Promise<boolean | undefined> {
  const asker = { page: window.page, window };
  let hasPageCome = false;
  let close = () => {};
  const stopWaiting = page.once('dom-ready', () => {
    hasPageCome = true;
    close();
  });
  // `modal.create` fails if the window's page navigates meanwhile, because that removes the dialogs of the old document.
  // It happens after a failed load, when the engine goes on to its error page.
  let hasNavigated = false;
  const stopNavigationListener = window.page.once('did-navigate', () => {
    hasNavigated = true;
  });
  const dialogId = await modal
    .create(asker, options)
    .catch(error => {
      stopWaiting();
      if (!hasNavigated) throw error;
    })
    .finally(stopNavigationListener);
  const dialogPage = typeof dialogId === 'number' ? windows.pageById(dialogId) : null;
  if (!dialogPage) return undefined;
  return new Promise(resolve => {
    const stopServing = serve(messages, dialogMessages, {
      renderUIDialogEvent: ({ page: sender }, button) => {
        if (sender !== dialogPage) return;
        resolve(button === IpcRenderUIDialogEvent.ConfirmBtnClick);
        modal.destroy(asker, dialogPage.id);
      },
    });
    const isRoomShown = () =>
      page === window.page && window.views.some(view => view.page !== dialogPage && !view.page.isLoading);
    let isOpen = true;
    dialogPage.once('destroyed', () => {
      isOpen = false;
      stopServing();
      stopWaiting();
      resolve(undefined);
    });
    close = () => modal.destroy(asker, dialogPage.id);
    if (hasPageCome) close();
    const watch = async () => {
      while (isOpen) {
        await sleep(CHECK_INTERVAL_MS);
        const isOver = page.isDestroyed || isRoomShown() || (await isPageUsable());
        // The student may have answered meanwhile, because `isPageUsable` waits long for a page that hangs.
        if (isOver && isOpen) return close();
      }
    };
    inBackground('question over a room', watch());
  });
}
