import { GoClassRoomLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { IFEDownloadEventType, type LectureDownloadEvent, type ListedPackage } from '../../vocabulary';
import type { RoomOptions, RoomUrlArguments } from '../rooms/room-request';
import { requestPreData } from './class-pre-data';
import { shouldEnablePreDownload } from './enable-rules';
import type { RoomKind } from './room-kinds';

export type PageListener = (message: LectureDownloadEvent) => void;

/** One lesson's courseware on its way. */
interface Run {
  lessonId: string;
  courseId: string;
  isRunning: boolean;
  /** The keys of the packages that it brings. */
  sourceKeys: Set<string>;
  /** Gets the rest of the transfer's messages. */
  pageListener?: PageListener;
  /** The last message of a successful transfer. */
  result?: LectureDownloadEvent;
  finishedAt: number;
}

const sourceKeyOf = ({ sourceType, digest }: ListedPackage) => `${Number(sourceType)}_${digest}`;

/** Fetches the courseware of the lesson that is being entered, before the room's page asks for it. */
export class CoursewareOnTheWay {
  private run: Run | undefined;

  constructor(private readonly kind: RoomKind) {}

  async startPreDownload(options: RoomOptions, urlArguments: RoomUrlArguments): Promise<void> {
    const { lessonId = '', courseId = '' } = urlArguments;
    if (this.run?.isRunning && this.isForLesson(lessonId, courseId)) {
      this.log(`相同课程已在下载中，不重复下载 lessonId=${lessonId} courseId=${courseId}`);
      return;
    }
    this.forget();
    const run: Run = { lessonId, courseId, isRunning: true, sourceKeys: new Set(), finishedAt: 0 };
    this.run = run;
    if (!(await shouldEnablePreDownload(this.kind, urlArguments))) run.isRunning = false;
    const answer = run.isRunning && (await requestPreData(this.kind, options, urlArguments));
    // The run has ended if the page has asked for its courseware meanwhile, or the student has gone to another lesson.
    // The transfer that was started for them must not be replaced.
    if (!run.isRunning) return;
    try {
      if (!answer || !this.kind.accepts(answer)) throw new Error(`前置请求异常 ${JSON.stringify(answer)}`);
      this.log(`开始下载课件 lessonId=${lessonId} courseId=${courseId}`);
      this.download(run, this.kind.coursewareOf(answer.data));
    } catch (error) {
      this.giveUp(run, messageOf(error));
    }
  }

  private download(run: Run, courseware: unknown): void {
    run.sourceKeys = new Set(this.kind.sourcesOf(courseware).map(sourceKeyOf));
    if (run.sourceKeys.size === 0) throw new Error('没有需要下载的课件资源');
    this.kind.download(courseware, message => this.onMessage(run, message), true);
  }

  /** Hands a message to the page, and ends the run with its last one. Messages of runs that have ended are ignored. */
  private onMessage(run: Run, message: LectureDownloadEvent): void {
    if (!run.isRunning) return;
    run.pageListener?.(message);
    const { event } = message;
    if (event === IFEDownloadEventType.finish) {
      this.log('结束');
      Object.assign(run, {
        isRunning: false,
        pageListener: undefined,
        result: message,
        finishedAt: Date.now(),
      });
    } else if (event === IFEDownloadEventType.downloadError || event === IFEDownloadEventType.unzipError) {
      this.giveUp(run, `${event} 失败`);
    }
  }

  /** Forgets the run, so that the next request for this lesson's courseware starts a new download. */
  private giveUp(run: Run, reason: string): void {
    GoClassRoomLog.error(`[${this.kind.label}预下载]: 设置下载失败 lessonId=${run.lessonId} ${reason}`);
    run.isRunning = false;
    if (this.run === run) this.run = undefined;
  }

  /** Forgets the run. Its transfer is stopped when another one starts, or when the class is left. */
  forget(): void {
    if (!this.run?.isRunning) return;
    this.log(`停止下载任务 lessonId=${this.run.lessonId} courseId=${this.run.courseId}`);
    this.run.isRunning = false;
    this.run = undefined;
  }

  // --- for a page that asks for courseware

  isForLesson(lessonId: unknown, courseId: unknown): boolean {
    return this.run?.lessonId === String(lessonId) && this.run.courseId === String(courseId);
  }

  get isRunning(): boolean {
    return this.run?.isRunning ?? false;
  }

  /** The service hasn't said yet which packages this run brings, and may never do so. */
  get isListUnknown(): boolean {
    return this.isRunning && this.run?.sourceKeys.size === 0;
  }

  get result(): LectureDownloadEvent | undefined {
    return this.run?.result;
  }

  /** Milliseconds since the last run; since the epoch when there was none. */
  get ageMs(): number {
    return Date.now() - (this.run?.finishedAt ?? 0);
  }

  /** The keys of the listed packages that this run doesn't bring. */
  findMissingKeys(list: ListedPackage[]): string[] {
    return list.map(sourceKeyOf).filter(key => !this.run?.sourceKeys.has(key));
  }

  forwardTo(listener: PageListener): void {
    if (this.run?.isRunning) this.run.pageListener = listener;
  }

  private log(text: string): void {
    GoClassRoomLog.info(`[${this.kind.label}预下载]: ${text}`);
  }
}
