/** Holds a signal back until the package of its question is there, and tells the room's page meanwhile. */
import { join } from 'node:path';
import { DownloadLog } from '../../base/log/logger';
import {
  type ClassSignal,
  ContainerName,
  ContainerSignalType,
  DownloadErrorEnum,
  IFEDownloadEventType,
  ISignalResourceInterceptStatus,
  type LectureDownloadEvent,
} from '../../vocabulary';
import type { ClassCourseware } from './class-courseware';

type Tid = number | string;

export interface WaitingSignal {
  signal: Partial<ClassSignal>;
  actionType: ContainerSignalType;
  container: { name: string; rootPath: string };
}

export interface ResourceStatus {
  tid: Tid;
  /** The container's page. */
  pageUrl: string;
  status: ISignalResourceInterceptStatus;
  /** Only for a failure. */
  errMsg?: string;
  errType?: string;
  errNo?: number;
}

export const TidResourceErrorEnum = {
  SIZE_ERROR: '存储空间不足，释放空间后重试吧～',
  NET_ERROR: '网络不稳定，尝试更换网络重试吧～',
} as const;

const DISK_FULL: readonly string[] = [DownloadErrorEnum.DISKError, DownloadErrorEnum.UnzipDiskError];
/** Signals that begin or change a question; the others go to a container that has what it needs. */
const NEEDS_PACKAGE: readonly number[] = [ContainerSignalType.Update, ContainerSignalType.Bootstrap];

interface Held extends WaitingSignal {
  hasDone: boolean;
}

/** The gate of one class. */
export class TidResourceDownload {
  /** The keys are text: a page may give the id of a question as text, although its signal had a number. */
  private readonly tidMap = new Map<string, Held>();
  /** The question that the page is waiting for. */
  private nowTid: Tid | undefined;

  constructor(
    private readonly tell: (status: ResourceStatus) => void,
    private readonly downloads: Pick<
      ClassCourseware,
      'queryTidSource' | 'checkSingleFinished' | 'runLectureSingleDownload'
    >,
  ) {}

  /** Whether the signal may go on. */
  async handleTid(waiting: WaitingSignal): Promise<boolean> {
    DownloadLog.info('handleTid', waiting);
    const { signal, actionType, container } = waiting;
    const { tid } = (signal.data ?? {}) as { tid?: Tid };
    const mayNeed = NEEDS_PACKAGE.includes(actionType);
    const opensCourse =
      actionType === ContainerSignalType.Bootstrap && container.name === ContainerName.courseContainer;
    if (!tid || !mayNeed || opensCourse) {
      DownloadLog.info(`handleSignalDownloadSource no tid or actionType=${mayNeed}`);
      return true;
    }
    const item = this.downloads.queryTidSource(Number(tid));
    if (!item) {
      this.send(tid, container, ISignalResourceInterceptStatus.NOFOUND);
      return true;
    }
    if (await this.downloads.checkSingleFinished(item)) return true;
    this.reportReplaced();
    const held = { ...waiting, hasDone: false };
    this.tidMap.set(String(tid), held);
    this.nowTid = tid;
    return this.start(tid, held);
  }

  /** Fetches the package of a question again, because the student has asked for that. */
  async reTryTid(tid: Tid): Promise<boolean> {
    const held = this.tidMap.get(String(tid));
    return held ? this.handleTid(held) : true;
  }

  private start(tid: Tid, held: Held): Promise<boolean> {
    const { ING, PASS, FAIL } = ISignalResourceInterceptStatus;
    DownloadLog.info(`${held.container.name} waits for the package of question ${tid}`);
    this.send(tid, held.container, ING);
    return new Promise(resolve => {
      const end = (status: ISignalResourceInterceptStatus, failure?: Partial<ResourceStatus>) => {
        this.send(tid, held.container, status, failure);
        held.hasDone = true;
        // A later question may be waiting by now, and is forgotten here too. The page still learns how its download ends,
        // but gets no ABORT if a third question replaces it.
        this.nowTid = undefined;
        resolve(status === PASS);
      };
      this.downloads.runLectureSingleDownload(Number(tid), ({ event, parameters }) => {
        if (event === IFEDownloadEventType.finish) end(PASS);
        else if (event === IFEDownloadEventType.downloadError) end(FAIL, failureOf(parameters));
      });
    });
  }

  /**
   * Tells the page not to wait for its question any more, because another one follows. The download goes on, and still
   * decides whether the question's signal may go on.
   */
  private reportReplaced(): void {
    const held = this.tidMap.get(String(this.nowTid));
    if (!held || held.hasDone) return;
    this.send(this.nowTid!, held.container, ISignalResourceInterceptStatus.ABORT);
    held.hasDone = true;
    this.nowTid = undefined;
  }

  private send(
    tid: Tid,
    { rootPath }: WaitingSignal['container'],
    status: ISignalResourceInterceptStatus,
    failure: Partial<ResourceStatus> = {},
  ): void {
    this.tell({ tid, pageUrl: join(rootPath, 'index.html'), status, ...failure });
  }
}

function failureOf({ errType, errNo }: LectureDownloadEvent['parameters']): Partial<ResourceStatus> {
  const [code = ''] = (errType || DownloadErrorEnum.DownloadError).split('_');
  const { SIZE_ERROR, NET_ERROR } = TidResourceErrorEnum;
  return { errMsg: DISK_FULL.includes(code) ? SIZE_ERROR : NET_ERROR, errType, errNo };
}
