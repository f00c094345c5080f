/** Functions of higher layers that the classroom calls. `app/wiring.ts` passes them in. */
import type { UpdateAnswer, UpdateEvent } from '../../vocabulary';
import type { MainWindow } from './main-window';

export interface ClassroomUpcalls {
  /** Answers the calls of the classroom's pages. `_destroy` does nothing when another room is served by then. */
  pageChannels: {
    _bootstrap(): void;
    _setMainWindow(mainWindow: MainWindow): void;
    _destroy(mainWindow: MainWindow): void;
  };
  /** The calls of the older host object, which some pages of a class have; served from the first class on. */
  serveOlderPages(): void;
  /** Asked before a class. `IS_UPDATE` is 1 when an update has to come first; its window is open then. */
  checkUpdate(event: UpdateEvent): Promise<UpdateAnswer>;
}

export const upcalls: ClassroomUpcalls = {
  pageChannels: { _bootstrap: () => {}, _setMainWindow: () => {}, _destroy: () => {} },
  serveOlderPages: () => {},
  checkUpdate: async () => ({ IS_UPDATE: 0 }),
};

export function connectClassroom(functions: Partial<ClassroomUpcalls>): void {
  Object.assign(upcalls, functions);
}
