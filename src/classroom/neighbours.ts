/** What the classroom is given by those beside and above it. `app` hands it over when it joins the parts. */
import type {
  IAPPStageEnum,
  IEntryEnum,
  ILectureUpdateEventName,
  UpdateAnswer,
  UpdateEvent,
} from '../vocabulary';
import type { PreDownloadKind, RoomOptions, RoomUrlArguments } from './entry/room-request';
import type { StageContext } from './entry/stage-machine';
import type { MainWindow } from './rooms/main-window';

export interface ClassroomNeighbours {
  /** The one door through which a class is entered and left. */
  entryHandle(entry: IEntryEnum, args: unknown, ignoreCheck?: boolean): Promise<void>;
  stage(stage: IAPPStageEnum, context?: Partial<StageContext>): void;
  /** The calls of the classroom's pages, served while a class is open. */
  pageChannels: { _bootstrap(): void; _setMainWindow(window: MainWindow): void; _destroy(): void };
  /** The calls of the older host object, which some pages of a class have; served from the first class on. */
  serveOlderPages(): void;
  /** Starts with the lesson's courseware before the room's page asks for it. */
  preDownload(kind: PreDownloadKind, options: RoomOptions, urlArguments: RoomUrlArguments): Promise<void>;
  /** Before a class: answers 1 when an update has to come first, whose window is then open. */
  checkUpdate(event: UpdateEvent): Promise<UpdateAnswer>;
  /** Themes belong to a lesson. */
  resetThemes(): void;
  /** Tells the room's page what happened to its class. */
  tellRoom(event: ILectureUpdateEventName, data: unknown): void;
  /** Whether the room's AI library was at work when the class ended: after a crash it stays off. */
  aiCrash: { saveAiCrash(): void; removeAiCrash(): void };
  /** A page's own small connection to a class, before or without its lecture. */
  realTimeClient: { start(data: Record<string, unknown>, window: MainWindow | null): void; stop(): void };
}

export const neighbours: ClassroomNeighbours = {
  entryHandle: async () => {},
  stage: () => {},
  pageChannels: { _bootstrap: () => {}, _setMainWindow: () => {}, _destroy: () => {} },
  serveOlderPages: () => {},
  preDownload: async () => {},
  checkUpdate: async () => ({ IS_UPDATE: 0 }),
  resetThemes: () => {},
  tellRoom: () => {},
  aiCrash: { saveAiCrash: () => {}, removeAiCrash: () => {} },
  realTimeClient: { start: () => {}, stop: () => {} },
};

export function connectClassroom(others: Partial<ClassroomNeighbours>): void {
  Object.assign(neighbours, others);
}
