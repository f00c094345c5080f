/** What page calls set off in higher layers. Until `app` hands these over, such calls end as for a service not there. */
import type { MainWindow } from '../../classroom';
import type { Page, Unsubscribe } from '../../shell/types';
import type { IEntryEnum } from '../../vocabulary';
import type { ExerciseBookMethod } from '../../vocabulary/contracts/first-generation';
import type { HookReport, StreamRequest } from '../../vocabulary/contracts/second-generation';
import type { LectureDownloadMethod } from '../../vocabulary/first-generation';

/** [the asking window's id, [telephone, uid, cookie]] */
export type LoginArgs = [windowKey: number | string, user: unknown[]];

export interface BridgeNeighbours {
  handleLogin(sender: Page, args: LoginArgs, isIsolated: boolean): Promise<void>;
  handleLogout(): void;
  /** Going to class and leaving it. */
  entryHandle(entry: IEntryEnum, args: unknown): void;
  exerciseBook: { [Method in ExerciseBookMethod]: (sender: Page, params?: unknown) => Promise<unknown> };
  /** Progress and results go to the home page by themselves. */
  lectureDownloads: { [Method in LectureDownloadMethod]: (data: unknown) => void };
  /** Answers the ids of the lessons that are gone. */
  removeOffLineLectureFiles(uid: string, lessonIds: unknown[]): Promise<unknown[]>;

  // Of the class that is open
  lectures: {
    _lectureBootstrap(options: object, room: MainWindow): unknown;
    _lectureStart(options: object, room: MainWindow): unknown;
    _lectureClose(): unknown;
  };
  /** A container's page reports what it has finished: of a class, or over the home page. */
  containers: { _callHookFinished(page: Page, report: HookReport): void };
  homeContainers: { _callHookFinished(page: Page, report: HookReport): void };
  /** Courseware on the way into class. */
  preload: Record<
    'mix' | 'ai',
    { actionDownload(answer: (message: unknown) => void, request: StreamRequest): void }
  >;
  /** Texts for the student. */
  notices: { onAction(listener: (text: string) => void): Unsubscribe };
  /** A downloaded lesson's playlist in a form that players take. */
  createTempM3U8File(path: string): unknown;
}

const notThere = (name: string) => async (): Promise<never> => {
  throw new Error(`${name} is not available`);
};

export const neighbours: BridgeNeighbours = {
  handleLogin: notThere('sign-in'),
  handleLogout: () => {},
  entryHandle: () => {},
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
  lectureDownloads: { startDownload: () => {}, stopDownload: () => {}, downloadNotes: () => {} },
  removeOffLineLectureFiles: notThere('offline lessons'),
  lectures: {
    _lectureBootstrap: notThere('lecture'),
    _lectureStart: notThere('lecture'),
    _lectureClose: notThere('lecture'),
  },
  containers: { _callHookFinished: () => {} },
  homeContainers: { _callHookFinished: () => {} },
  preload: { mix: { actionDownload: () => {} }, ai: { actionDownload: () => {} } },
  notices: { onAction: () => () => {} },
  createTempM3U8File: notThere('offline lessons'),
};

export function connectBridge(others: Partial<BridgeNeighbours>): void {
  Object.assign(neighbours, others);
}
