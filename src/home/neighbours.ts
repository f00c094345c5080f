/** Functions of higher layers that the home calls. `app` passes them to `connectHomeWindow`. */
import type { Window } from '../shell/types';
import type { UpdateAnswer, UpdateEvent } from '../vocabulary';

export interface HomeNeighbours {
  /** Serves the calls of the home page; called for every window that is made, before its page can call. */
  startPageActions(window: Window): void;
  /** The home window is there: beside it developers and testers may open windows of their own. */
  startTools(): void;
  /** The first document of the home page is ready: the classroom controller prepares itself. */
  classroomReady(): void;
  /** After a sign-in: an update that is due is offered in a window of its own, and the home window waits. */
  checkUpdate(event: UpdateEvent): Promise<UpdateAnswer>;
}

export const neighbours: HomeNeighbours = {
  startPageActions: () => {},
  startTools: () => {},
  classroomReady: () => {},
  checkUpdate: async () => ({ IS_UPDATE: 0 }),
};

export function connectHomeWindow(others: Partial<HomeNeighbours>): void {
  Object.assign(neighbours, others);
}
