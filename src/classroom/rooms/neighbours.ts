/** What the classroom is given by those above it. `app` hands it over when it joins the parts. */
import type { UpdateAnswer, UpdateEvent } from '../../vocabulary';
import type { MainWindow } from './main-window';

export interface ClassroomNeighbours {
  /** The calls of the classroom's pages. Their end does nothing once another room is served. */
  pageChannels: {
    _bootstrap(): void;
    _setMainWindow(room: MainWindow): void;
    _destroy(room: MainWindow): void;
  };
  /** The calls of the older host object, which some pages of a class have; served from the first class on. */
  serveOlderPages(): void;
  /** Before a class: answers 1 when an update has to come first, whose window is then open. */
  checkUpdate(event: UpdateEvent): Promise<UpdateAnswer>;
}

export const neighbours: ClassroomNeighbours = {
  pageChannels: { _bootstrap: () => {}, _setMainWindow: () => {}, _destroy: () => {} },
  serveOlderPages: () => {},
  checkUpdate: async () => ({ IS_UPDATE: 0 }),
};

export function connectClassroom(others: Partial<ClassroomNeighbours>): void {
  Object.assign(neighbours, others);
}
