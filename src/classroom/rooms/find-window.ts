import { windows } from '../../shell';
import type { Window } from '../../shell/types';

/** Finds a window by its id, or by a text in its page's address: pages in frames know no id of their window. */
export function findWindow(reference: unknown): Window | undefined {
  const all = windows.all();
  const byId = all.find(({ id }) => id === Number(reference));
  const isText = typeof reference === 'string' && reference !== '' && Number.isNaN(Number(reference));
  return byId ?? (isText ? all.find(({ page }) => page.url.includes(reference)) : undefined);
}
