/** Functions of higher layers that this folder calls. `app/wiring.ts` passes them in. */
import type { Window } from '../shell/types';
import type { UpdateAnswer, UpdateEvent } from '../vocabulary';

export interface HomeUpcalls {
  /** Serves the calls of the home page; called for every window that is made, before its page can call. */
  startPageActions(window: Window): void;
  /** Called when the home window has opened. */
  registerDebugShortcut(): void;
  /** Called when the first document of the home page is ready. */
  prepareClassroom(): void;
  /** Called after a sign-in. Offers an update that is due in its own window, and hides the home window meanwhile. */
  checkUpdate(event: UpdateEvent): Promise<UpdateAnswer>;
}

export const upcalls: HomeUpcalls = {
  startPageActions: () => {},
  registerDebugShortcut: () => {},
  prepareClassroom: () => {},
  checkUpdate: async () => ({ IS_UPDATE: 0 }),
};

export function connectHomeWindow(functions: Partial<HomeUpcalls>): void {
  Object.assign(upcalls, functions);
}
