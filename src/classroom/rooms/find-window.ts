import { windows } from '../../shell';
import type { Window } from '../../shell/types';

/** Finds a window by its id, or by a text in its page's address: pages in frames know no id of their window. */
export function findWindow(reference: unknown): Window | undefined {
  const allWindows = windows.all();
  const byId = allWindows.find(({ id }) => id === Number(reference));
  const isText = typeof reference === 'string' && reference !== '' && Number.isNaN(Number(reference));
  return byId ?? (isText ? allWindows.find(({ page }) => page.url.includes(reference)) : undefined);
}
