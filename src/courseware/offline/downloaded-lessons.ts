/** Downloads of the home page: lessons one after the other, and single files beside them. */
import { mkdir } from 'node:fs/promises';
import { freeMegabytes } from '../../base/files/file-utils';
import { endRemovals, removeFolder } from '../../base/files/whole-folders';
import { inBackground } from '../../base/log/background';
import { OfflineLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { Turns } from '../../base/tools/keyed-queue';
import { throttle } from '../../base/tools/throttle';
import {
  ILectureDownloadCodeNo,
  ILectureDownloadListStatus,
  LectureDownloadType,
  type OfflineLectureRequest,
} from '../../vocabulary';
import {
  LectureDownloader,
  type LessonFailure,
  type LessonFile,
  type LessonProgress,
  noRoomFor,
  threadsOf,
} from './lesson-download';
import {
  addLesson,
  bringAlong,
  noteLesson,
  removeOffLineLectureFiles,
  scanLocalOffLineFile,
} from './lesson-store';
import { DISK_MIN_SIZE, offlinePaths } from './offline-paths';
import { takeOverOldLessons } from './old-lessons';
import { PageNews, type PageNewsNeeds } from './page-news';
import { type NotesRequest, SingleFiles } from './single-files';

export interface DownloadedLessonsNeeds extends PageNewsNeeds {
  /** Folders that an older client had chosen are known. */
  foldersAreKnown(): Promise<void>;
  /** Takes the figures of a finished lesson, and adds those of the computer. */
  report(figures: Record<string, unknown>): Promise<void>;
}

/**
 * A student's wish for a lesson. Who asks once more has a new one, and the one before has no turn any more. The lesson
 * itself is in the store alone.
 *
 *     PENDING → ING → FINISH, or ERROR
 *     PENDING, ING, ERROR → USERPAUSE by the student, STOP when the client quits
 */
interface Wish {
  readonly request: OfflineLectureRequest;
  status: ILectureDownloadListStatus;
}

const { ING, PENDING, STOP, ERROR, USERPAUSE, FINISH } = ILectureDownloadListStatus;
const STORE_INTERVAL = 2000;
const MEGABYTE = 1024 * 1024;

const signedIn = () => appState.getState(STATE.USER.UID);
/** Brothers and sisters may have the same lesson. */
const keyOf = ({ id, extInfo }: Pick<OfflineLectureRequest, 'id' | 'extInfo'>) => `${extInfo.uid}_${id}`;
/** The home page knows a lesson by its id alone: that of a student who has signed out would count as the next one's. */
function isHeard({ extInfo }: OfflineLectureRequest): boolean {
  const uid = Number(signedIn());
  return !uid || !extInfo.uid || Number(extInfo.uid) === uid;
}

export class DownloadedLessons {
  /** Every request waits for it. */
  private ready: Promise<unknown>;
  /** Students whose lessons are as the disk has them. */
  private readonly scanned = new Set<string>();
  private readonly queue = new Turns();
  /** The last one for each lesson of each student. */
  private readonly wishes = new Map<string, Wish>();
  /** What the queue is at. */
  private running: { key: string; download: LectureDownloader } | undefined;
  private readonly page: PageNews;
  private readonly files: SingleFiles;
  private readonly storeProgress = throttle(
    STORE_INTERVAL,
    ({ wish, news }: { wish: Wish; news: object }) => {
      // The lesson may have ended since, or be another one's by now.
      if (wish.status === ING) noteLesson(wish.request, news);
    },
  );

  constructor(private readonly needs: DownloadedLessonsNeeds) {
    this.page = new PageNews(needs);
    this.files = new SingleFiles(this.page);
    this.ready = this.init();
  }

  /** A student may not have been the last one whom this computer knew. */
  studentSignedIn(): void {
    this.ready = this.ready.then(() => this.scan());
  }

  async startDownload(asked: OfflineLectureRequest): Promise<void> {
    await this.ready;
    if (asked.type === LectureDownloadType.NORMAL) return this.files.save(asked);
    OfflineLog.info('Starting download ', asked.id);
    // A page that tells nothing of the lesson means one of the student who is signed in.
    const request = { ...asked, extInfo: asked.extInfo ?? { uid: signedIn() } };
    const wish = { request, status: PENDING };
    this.wishes.set(keyOf(request), wish);
    addLesson(request, PENDING);
    inBackground(
      'lesson',
      this.queue.take('lessons', () => this.fulfil(wish)),
    );
  }

  async stopDownload({ id }: { id: string }): Promise<void> {
    await this.ready;
    const all = [...this.wishes.values()].filter(({ request }) => String(request.id) === String(id));
    const own = this.wishes.get(keyOf({ id, extInfo: { uid: signedIn() } }));
    const wish = own ?? all.at(-1);
    if (wish) this.pause(wish, USERPAUSE);
  }

  /** Answers the ids of the lessons that are gone now. One that is asked for again at once waits until then. */
  async remove(uid: string, ids: unknown[]): Promise<unknown[]> {
    const removal = this.ready.then(async () => {
      for (const id of ids) await this.giveUp(keyOf({ id: String(id), extInfo: { uid } }));
      return removeOffLineLectureFiles(uid, ids);
    });
    this.ready = removal.catch(() => {});
    return removal;
  }

  async downloadNotes(request: NotesRequest): Promise<void> {
    await this.ready;
    await this.files.saveNotes(request);
  }

  /** When the client quits, or a page needs the line. */
  setAllStop(): void {
    for (const wish of this.wishes.values()) {
      if (wish.status === PENDING || wish.status === ING) this.pause(wish, STOP);
    }
    this.files.stop();
  }

  private async init(): Promise<void> {
    await this.needs.foldersAreKnown();
    const { getOfflineNotesPath, getOfflineVideoPath, getOfflineNormalPath } = offlinePaths;
    try {
      for (const folder of [getOfflineNotesPath(), getOfflineVideoPath(), getOfflineNormalPath()]) {
        await mkdir(folder, { recursive: true });
      }
    } catch (error) {
      OfflineLog.error('init 创建目录失败', messageOf(error));
    }
    inBackground('lessons deleted earlier', endRemovals(getOfflineVideoPath()));
    await this.scan();
    inBackground('older lessons', takeOverOldLessons());
  }

  /** Once for each student, before anything is on its way: what a killed run was fetching is not coming any more. */
  private async scan(): Promise<void> {
    const uid = String(signedIn());
    if (this.scanned.has(uid)) return;
    this.scanned.add(uid);
    await scanLocalOffLineFile(uid).catch(error =>
      OfflineLog.error('初始化 检测本地离线文件失败', messageOf(error)),
    );
  }

  /** The lesson's turn in the queue, which ends with it. */
  private async fulfil(wish: Wish): Promise<void> {
    const { request } = wish;
    // The student may have made room since the last lesson. A drive that has been pulled out isn't full.
    const free = await freeMegabytes(offlinePaths.getOfflineVideoPath(), DISK_MIN_SIZE);
    const leftBehind = await bringAlong(request);
    if (this.wishes.get(keyOf(request)) !== wish || wish.status === STOP) return;
    OfflineLog.info(`start queue: ${request.id}`);
    if (wish.status === USERPAUSE) {
      const failure = { code: ILectureDownloadCodeNo.UserPause, errmsg: '用户主动停止下载' };
      return this.tellFailure(request, { ...request, ...failure });
    }
    if (free < DISK_MIN_SIZE) return this.fail(wish, noRoomFor(request));

    const startedAt = Date.now();
    const result = await this.run(wish, leftBehind);
    switch (result.is) {
      case 'whole':
        this.complete(wish, result.file);
        inBackground('lesson figures', this.report(request, result.file, Date.now() - startedAt));
        if (leftBehind) inBackground('lesson in its former folder', removeFolder(leftBehind));
        break;
      case 'failed':
        this.fail(wish, result.failure);
        break;
      case 'stopped':
        OfflineLog.info('download stop ', request.id);
        this.page.stopped(request.id);
    }
  }

  private async run(wish: Wish, leftBehind: string | undefined) {
    const { request } = wish;
    const download = new LectureDownloader(request, {
      progress: progress => this.tellProgress(wish, progress),
      info: extInfo => noteLesson(request, { extInfo }),
    });
    // What is left behind in another folder is found by the stored path, until the lesson is whole or deleted.
    this.change(wish, ING, leftBehind ? request : { ...request, path: download.path });
    this.running = { key: keyOf(request), download };
    const result = await download.start();
    this.running = undefined;
    return result;
  }

  private tellProgress(wish: Wish, progress: LessonProgress): void {
    const { request } = wish;
    if (isHeard(request)) this.page.progress({ id: request.id, ...progress });
    const { total, current } = progress;
    this.storeProgress({ wish, news: { total, current } });
  }

  private complete(wish: Wish, file: LessonFile): void {
    const { request } = wish;
    OfflineLog.info('end downloading', request.id);
    this.change(wish, FINISH, file);
    if (isHeard(request)) this.page.done({ id: request.id, errmsg: '下载完成', ...file });
  }

  private fail(wish: Wish, failure: LessonFailure): void {
    this.change(wish, ERROR, failure);
    this.tellFailure(wish.request, failure);
  }

  private tellFailure(request: OfflineLectureRequest, failure: LessonFailure): void {
    OfflineLog.error('download error ', request.id, failure.code, failure.errmsg);
    if (isHeard(request)) this.page.done({ ...failure, id: request.id });
  }

  private pause(wish: Wish, status: typeof USERPAUSE | typeof STOP): void {
    const { request } = wish;
    OfflineLog.info('pause', request.id, status);
    // It may also be coming for an earlier wish.
    if (this.running?.key === keyOf(request)) void this.running.download.stop();
    else if (wish.status === ERROR) this.page.stopped(request.id);
    if (wish.status !== FINISH) this.change(wish, status);
  }

  /** Nothing writes to its folder afterwards. */
  private async giveUp(key: string): Promise<void> {
    const wish = this.wishes.get(key);
    this.wishes.delete(key);
    // A lesson whose folder can't be deleted stays in the list, as paused.
    if (wish?.status === PENDING || wish?.status === ING) this.pause(wish, USERPAUSE);
    if (this.running?.key === key) await this.running.download.stop();
  }

  /** Pages that are loaded anew read in the store what goes on. */
  private change(wish: Wish, status: ILectureDownloadListStatus, news: object = {}): void {
    wish.status = status;
    noteLesson(wish.request, { ...news, status });
  }

  private async report(
    request: OfflineLectureRequest,
    { total }: LessonFile,
    duration: number,
  ): Promise<void> {
    const { rust, extInfo } = request;
    if (rust === undefined || rust === null) {
      return OfflineLog.info('lecture_download_metrics 此次任务没有rust参数，不打点');
    }
    const costTime = rounded(duration / 1000);
    const totalSize = rounded(total / MEGABYTE);
    await this.needs.report({
      lessonId: extInfo.lessonId,
      name: 'lecture_download_metrics',
      downloadType: rust ? 'rust' : 'node',
      avgSpeed: rounded(totalSize / Math.max(costTime, 0.01)),
      costTime,
      totalSize,
      threadNum: threadsOf(request),
    });
  }
}

const rounded = (value: number) => Number(value.toFixed(2));
