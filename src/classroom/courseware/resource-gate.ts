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

const DISK_FULL_ERRORS: readonly string[] = [DownloadErrorEnum.DISKError, DownloadErrorEnum.UnzipDiskError];
/** Signals that begin or change a question; the others go to a container that has what it needs. */
const TYPES_WITH_PACKAGE: readonly number[] = [ContainerSignalType.Update, ContainerSignalType.Bootstrap];

interface HeldSignal extends WaitingSignal {
  hasDone: boolean;
}

/** The gate of one class. */
export class TidResourceDownload {
  /** The keys are text: a page may give the id of a question as text, although its signal had a number. */
  private readonly tidMap = new Map<string, HeldSignal>();
  /** The question that the page is waiting for. */
  private nowTid: Tid | undefined;

  constructor(
    private readonly notify: (status: ResourceStatus) => void,
    private readonly downloads: Pick<
      ClassCourseware,
      'queryTidSource' | 'checkSingleFinished' | 'runLectureSingleDownload'
    >,
  ) {}

  /** Whether the signal may go on. */
  async handleTid(waitingSignal: WaitingSignal): Promise<boolean> {
    DownloadLog.info('handleTid', waitingSignal);
    const { signal, actionType, container } = waitingSignal;
    const { tid } = (signal.data ?? {}) as { tid?: Tid };
    const mayNeedPackage = TYPES_WITH_PACKAGE.includes(actionType);
    const opensCourse =
      actionType === ContainerSignalType.Bootstrap && container.name === ContainerName.courseContainer;
    if (!tid || !mayNeedPackage || opensCourse) {
      DownloadLog.info(`handleSignalDownloadSource no tid or actionType=${mayNeedPackage}`);
      return true;
    }
    const item = this.downloads.queryTidSource(Number(tid));
    if (!item) {
      this.sendStatus(tid, container, ISignalResourceInterceptStatus.NOFOUND);
      return true;
    }
    if (await this.downloads.checkSingleFinished(item)) return true;
    this.reportReplaced();
    const heldSignal = { ...waitingSignal, hasDone: false };
    this.tidMap.set(String(tid), heldSignal);
    this.nowTid = tid;
    return this.startDownload(tid, heldSignal);
  }

  /** Fetches the package of a question again, because the student has asked for that. */
  async reTryTid(tid: Tid): Promise<boolean> {
    const heldSignal = this.tidMap.get(String(tid));
    return heldSignal ? this.handleTid(heldSignal) : true;
  }

  private startDownload(tid: Tid, heldSignal: HeldSignal): Promise<boolean> {
    const { ING, PASS, FAIL } = ISignalResourceInterceptStatus;
    DownloadLog.info(`${heldSignal.container.name} waits for the package of question ${tid}`);
    this.sendStatus(tid, heldSignal.container, ING);
    return new Promise(resolve => {
      const finish = (status: ISignalResourceInterceptStatus, failure?: Partial<ResourceStatus>) => {
        this.sendStatus(tid, heldSignal.container, status, failure);
        heldSignal.hasDone = true;
        // A later question may be waiting by now, and is forgotten here too. The page still learns how its download ends,
        // but gets no ABORT if a third question replaces it.
        this.nowTid = undefined;
        resolve(status === PASS);
      };
      this.downloads.runLectureSingleDownload(Number(tid), ({ event, parameters }) => {
        if (event === IFEDownloadEventType.finish) finish(PASS);
        else if (event === IFEDownloadEventType.downloadError) finish(FAIL, failureOf(parameters));
      });
    });
  }

  /**
   * Tells the page not to wait for its question any more, because another one follows. The download goes on, and still
   * decides whether the question's signal may go on.
   */
  private reportReplaced(): void {
    const heldSignal = this.tidMap.get(String(this.nowTid));
    if (!heldSignal || heldSignal.hasDone) return;
    this.sendStatus(this.nowTid!, heldSignal.container, ISignalResourceInterceptStatus.ABORT);
    heldSignal.hasDone = true;
    this.nowTid = undefined;
  }

  private sendStatus(
    tid: Tid,
    { rootPath }: WaitingSignal['container'],
    status: ISignalResourceInterceptStatus,
    failure: Partial<ResourceStatus> = {},
  ): void {
    this.notify({ tid, pageUrl: join(rootPath, 'index.html'), status, ...failure });
  }
}

function failureOf({ errType, errNo }: LectureDownloadEvent['parameters']): Partial<ResourceStatus> {
  const [code = ''] = (errType || DownloadErrorEnum.DownloadError).split('_');
  const { SIZE_ERROR, NET_ERROR } = TidResourceErrorEnum;
  return { errMsg: DISK_FULL_ERRORS.includes(code) ? SIZE_ERROR : NET_ERROR, errType, errNo };
}
