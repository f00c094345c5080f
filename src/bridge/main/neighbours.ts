/** What page calls set off in higher layers. Until `app` hands these over, such calls end as for a service not there. */
import type { Page } from '../../shell/types';
import type { IEntryEnum } from '../../vocabulary';
import type { ExerciseBookMethod, PreDownloadReport } from '../../vocabulary/contracts/first-generation';
import type { LectureDownloadMethod } from '../../vocabulary/first-generation';

/** [the asking window's id, [telephone, uid, cookie]] */
export type LoginArgs = [windowKey: number | string, user: unknown[]];

export interface BridgeNeighbours {
  handleLogin(sender: Page, args: LoginArgs, isIsolated: boolean): Promise<void>;
  handleLogout(): void;
  /** Going to class and leaving it. */
  entryHandle(entry: IEntryEnum, args: unknown): void;
  /** The local copy of front-end modules isn't refreshed during a class. */
  localModules: { _start(): void; _stop(): void };
  exerciseBook: { [Method in ExerciseBookMethod]: (sender: Page, params?: unknown) => Promise<unknown> };
  preDownload: {
    startPreDownload(lessons: unknown, report: (report: PreDownloadReport) => void): void;
    stopPreDownload(): void;
  };
  /** Progress and results go to the home page by themselves. */
  lectureDownloads: { [Method in LectureDownloadMethod]: (data: unknown) => void };
  /** Answers the ids of the lessons that are gone. */
  removeOffLineLectureFiles(uid: string, lessonIds: unknown[]): Promise<unknown[]>;
}

const notThere = (name: string) => async (): Promise<never> => {
  throw new Error(`${name} is not available`);
};

export const neighbours: BridgeNeighbours = {
  handleLogin: notThere('sign-in'),
  handleLogout: () => {},
  entryHandle: () => {},
  localModules: { _start: () => {}, _stop: () => {} },
  exerciseBook: {
    exerciseBookProgramList: notThere('exercise book'),
    exerciseBookSourceList: notThere('exercise book'),
    exerciseBookOpenCocos: notThere('exercise book'),
    exerciseBookCloseCocos: notThere('exercise book'),
    exerciseBookCocosReset: notThere('exercise book'),
    closeAllExerciseBook: notThere('exercise book'),
    exerciseBookRemoveTid: notThere('exercise book'),
    exerciseBookChangeTid: notThere('exercise book'),
  },
  preDownload: { startPreDownload: () => {}, stopPreDownload: () => {} },
  lectureDownloads: { startDownload: () => {}, stopDownload: () => {}, downloadNotes: () => {} },
  removeOffLineLectureFiles: notThere('offline lessons'),
};

export function connectBridge(others: Partial<BridgeNeighbours>): void {
  Object.assign(neighbours, others);
}
