/** Downloads of the home page: lessons one after the other, and single files beside them. */
import { mkdir } from 'node:fs/promises';
import { downloadEvent } from '../../base/events/event-bus';
import { freeMegabytes } from '../../base/files/free-space';
import { finishRemovals, removeFolder } from '../../base/files/whole-folders';
import { inBackground } from '../../base/log/background';
import { OfflineLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { KeyedQueue } from '../../base/tools/keyed-queue';
import { throttle } from '../../base/tools/throttle';
import { bandwidth } from '../../downloads/bandwidth';
import {
  IInnerDownloadStatus,
  ILectureDownloadCodeNo,
  ILectureDownloadListStatus,
  LectureDownloadType,
  OFFLINE_EVENT,
  type OfflineLectureRequest,
} from '../../vocabulary';
import {
  createDiskFullFailure,
  LectureDownloader,
  type LessonFailure,
  type LessonFile,
  type LessonProgress,
  threadCountOf,
} from './lesson-download';
import {
  addLesson,
  moveToChosenFolder,
  removeOffLineLectureFiles,
  scanLocalOffLineFile,
  updateLesson,
} from './lesson-store';
import { DISK_MIN_SIZE, offlinePaths } from './offline-paths';
import { takeOverOldLessons } from './old-lessons';
import { PageNews, type PageNewsDependencies } from './page-news';
import { type NotesRequest, SingleFiles } from './single-files';

export interface DownloadedLessonsDependencies extends PageNewsDependencies {
  /** Settles when the folders that an older client had chosen are known. */
  whenFoldersKnown(): Promise<void>;
  /** Takes the figures of a finished lesson, and adds those of the computer. */
  report(figures: Record<string, unknown>): Promise<void>;
}

/**
 * A student's request to download a lesson. Another request for a lesson that still waits makes a new entry, and the
 * queue skips the older one. The lesson itself is only in the store.
 *
 *     PENDING → ING → FINISH, or ERROR
 *     PENDING, ING, ERROR → USERPAUSE by the student, STOP when the client quits
 */
interface QueueEntry {
  readonly request: OfflineLectureRequest;
  status: ILectureDownloadListStatus;
}

const { ING, PENDING, STOP, ERROR, USERPAUSE, FINISH } = ILectureDownloadListStatus;
const STORE_INTERVAL_MS = 2000;
const MEGABYTE = 1024 * 1024;

const getCurrentUid = () => appState.getState(STATE.USER.UID);
/** The key has the student's id, because brothers and sisters may download the same lesson. */
const keyOf = ({ id, extInfo }: Pick<OfflineLectureRequest, 'id' | 'extInfo'>) => `${extInfo.uid}_${id}`;
/**
 * Whether the home page is told about a lesson. It knows lessons by their id alone, so it would take the lesson of a
 * student who has signed out for one of the next student.
 */
function isForCurrentStudent({ extInfo }: OfflineLectureRequest): boolean {
  const uid = Number(getCurrentUid());
  return !uid || !extInfo.uid || Number(extInfo.uid) === uid;
}

export class DownloadedLessons {
  /** Settles when requests can be served. Each of them waits for it. */
  private whenReady: Promise<unknown>;
  /** Students whose stored lessons have been compared with the disk. */
  private readonly scannedStudents = new Set<string>();
  private readonly queue = new KeyedQueue();
  /** The latest entry for each lesson of each student. */
  private readonly entries = new Map<string, QueueEntry>();
  /** The download that the queue is working on. */
  private runningDownload: { key: string; download: LectureDownloader } | undefined;
  private readonly pageNews: PageNews;
  private readonly singleFiles: SingleFiles;
  private readonly storeProgress = throttle(
    STORE_INTERVAL_MS,
    ({ entry, changes }: { entry: QueueEntry; changes: object }) => {
      // The download may have ended or been paused since this progress was reported.
      if (entry.status === ING) updateLesson(entry.request, changes);
    },
  );

  constructor(private readonly dependencies: DownloadedLessonsDependencies) {
    this.pageNews = new PageNews(dependencies);
    this.singleFiles = new SingleFiles(this.pageNews);
    this.whenReady = this.init();
  }

  /** Checks the lessons of the student who has signed in, unless that was done at the start. */
  scanForCurrentStudent(): void {
    this.whenReady = this.whenReady.then(() => this.scan());
  }

  async startDownload(pageRequest: OfflineLectureRequest): Promise<void> {
    // The home page may send the request before the student's sign-in is complete.
    this.scanForCurrentStudent();
    await this.whenReady;
    if (pageRequest.type === LectureDownloadType.NORMAL) return this.singleFiles.save(pageRequest);
    OfflineLog.info('Starting download ', pageRequest.id);
    // If the page names no student, the lesson is for the one who is signed in.
    const extInfo = { ...pageRequest.extInfo, uid: pageRequest.extInfo?.uid || getCurrentUid() };
    const request = { ...pageRequest, extInfo };
    // The student has pressed "download" twice.
    if (this.entries.get(keyOf(request))?.status === ING) return;
    const entry = { request, status: PENDING };
    this.entries.set(keyOf(request), entry);
    addLesson(request, PENDING);
    inBackground(
      'lesson',
      this.queue.run('lessons', () => this.processEntry(entry)),
    );
  }

  async stopDownload({ id }: { id: string }): Promise<void> {
    await this.whenReady;
    this.singleFiles.stopSaving(id);
    const matches = [...this.entries.values()].filter(({ request }) => String(request.id) === String(id));
    const ownEntry = this.entries.get(keyOf({ id, extInfo: { uid: getCurrentUid() } }));
    const entry = ownEntry ?? matches.at(-1);
    if (entry) this.pause(entry, USERPAUSE);
  }

  /** Deletes lessons, and returns the ids of those that are gone. New requests wait until this is done. */
  async remove(uid: string, ids: unknown[]): Promise<unknown[]> {
    const whenRemoved = this.whenReady.then(async () => {
      for (const id of ids) await this.cancelDownload(keyOf({ id: String(id), extInfo: { uid } }));
      return removeOffLineLectureFiles(uid, ids);
    });
    this.whenReady = whenRemoved.catch(() => {});
    return whenRemoved;
  }

  async downloadNotes(request: NotesRequest): Promise<void> {
    await this.whenReady;
    await this.singleFiles.saveNotes(request);
  }

  /** Stops all downloads, because the client quits or a page needs the whole bandwidth. */
  setAllStop(): void {
    for (const entry of this.entries.values()) {
      if (entry.status === PENDING || entry.status === ING) this.pause(entry, STOP);
    }
    this.singleFiles.stop();
  }

  private async init(): Promise<void> {
    await this.dependencies.whenFoldersKnown();
    const { getOfflineNotesPath, getOfflineVideoPath, getOfflineNormalPath } = offlinePaths;
    try {
      // The video folder isn't created here: if another drive has taken the place of the student's, an empty one there
      // would make all lessons look deleted.
      for (const folder of [getOfflineNotesPath(), getOfflineNormalPath()]) {
        await mkdir(folder, { recursive: true });
      }
    } catch (error) {
      OfflineLog.error('init 创建目录失败', messageOf(error));
    }
    inBackground('lessons deleted earlier', finishRemovals(getOfflineVideoPath()));
    await this.scan();
    inBackground('older lessons', takeOverOldLessons());
  }

  /**
   * Compares a student's stored lessons with the disk, once and before the first download. Lessons that a killed run
   * was downloading are marked as stopped.
   */
  private async scan(): Promise<void> {
    const uid = String(getCurrentUid());
    if (this.scannedStudents.has(uid)) return;
    this.scannedStudents.add(uid);
    await scanLocalOffLineFile(uid).catch(error =>
      OfflineLog.error('初始化 检测本地离线文件失败', messageOf(error)),
    );
  }

  /** Downloads a lesson when its turn in the queue has come. The turn lasts until the download has ended. */
  private async processEntry(entry: QueueEntry): Promise<void> {
    const { request } = entry;
    // The student may have made room since the last lesson. A drive that has been pulled out isn't full.
    const freeMB = await freeMegabytes(offlinePaths.getOfflineVideoPath(), DISK_MIN_SIZE);
    const formerFolder = await moveToChosenFolder(request);
    if (this.entries.get(keyOf(request)) !== entry || entry.status === STOP) return;
    OfflineLog.info(`start queue: ${request.id}`);
    if (entry.status === USERPAUSE) {
      const failure = { code: ILectureDownloadCodeNo.UserPause, errmsg: '用户主动停止下载' };
      return this.reportFailure(request, { ...request, ...failure });
    }
    if (freeMB < DISK_MIN_SIZE) return this.fail(entry, createDiskFullFailure(request));

    const startedAt = Date.now();
    const result = await this.downloadEntry(entry, formerFolder);
    switch (result.outcome) {
      case 'whole':
        this.complete(entry, result.file);
        inBackground('lesson figures', this.reportMetrics(request, result.file, startedAt));
        if (formerFolder) inBackground('lesson in its former folder', removeFolder(formerFolder));
        break;
      case 'failed':
        this.fail(entry, result.failure);
        break;
      case 'stopped':
        OfflineLog.info('download stop ', request.id);
        this.pageNews.reportStop(request.id);
        announce(request, 'STOP', { id: request.id });
    }
  }

  private async downloadEntry(entry: QueueEntry, formerFolder: string | undefined) {
    const { request } = entry;
    const download = new LectureDownloader(request, {
      onProgress: progress => this.reportProgress(entry, progress),
      onInfo: extInfo => {
        updateLesson(request, { extInfo });
        if ('uiConfig' in extInfo) announce(request, 'UICONFIG', extInfo);
        if ('themeConfig' in extInfo) announce(request, 'THEMECONFIG', extInfo);
      },
    });
    // If half of the lesson is left behind in a former folder, the store keeps that path: it is needed to delete that
    // half.
    this.setStatus(entry, ING, formerFolder ? request : { ...request, path: download.playlistPath });
    this.runningDownload = { key: keyOf(request), download };
    const result = await download.start();
    this.runningDownload = undefined;
    return result;
  }

  private reportProgress(entry: QueueEntry, progress: LessonProgress): void {
    const { request } = entry;
    if (isForCurrentStudent(request)) this.pageNews.reportProgress({ id: request.id, ...progress });
    const { total, current } = progress;
    this.storeProgress({ entry, changes: { total, current } });
    announce(request, 'PROGRESS', progress);
  }

  private complete(entry: QueueEntry, file: LessonFile): void {
    const { request } = entry;
    OfflineLog.info('end downloading', request.id);
    this.setStatus(entry, FINISH, file);
    if (isForCurrentStudent(request))
      this.pageNews.reportEnd({ id: request.id, errmsg: '下载完成', ...file });
    announce(request, 'END', file);
  }

  private fail(entry: QueueEntry, failure: LessonFailure): void {
    this.setStatus(entry, ERROR, failure);
    this.reportFailure(entry.request, failure);
  }

  private reportFailure(request: OfflineLectureRequest, failure: LessonFailure): void {
    OfflineLog.error('download error ', request.id, failure.code, failure.errmsg);
    if (isForCurrentStudent(request)) this.pageNews.reportEnd({ ...failure, id: request.id });
    announce(request, 'ERROR', failure);
  }

  private pause(entry: QueueEntry, status: typeof USERPAUSE | typeof STOP): void {
    const { request } = entry;
    OfflineLog.info('pause', request.id, status);
    // The running download may belong to an earlier entry for the same lesson.
    if (this.runningDownload?.key === keyOf(request)) void this.runningDownload.download.stop();
    else if (entry.status === ERROR) this.pageNews.reportStop(request.id);
    if (entry.status !== FINISH) this.setStatus(entry, status);
  }

  /** Ends the download of a lesson. When this settles, nothing writes to the lesson's folder any more. */
  private async cancelDownload(key: string): Promise<void> {
    const entry = this.entries.get(key);
    this.entries.delete(key);
    // A lesson whose folder can't be deleted stays in the list, as paused.
    if (entry?.status === PENDING || entry?.status === ING) this.pause(entry, USERPAUSE);
    if (this.runningDownload?.key === key) await this.runningDownload.download.stop();
  }

  /** Changes the status in the store too, where pages that are loaded later read it. */
  private setStatus(entry: QueueEntry, status: ILectureDownloadListStatus, changes: object = {}): void {
    entry.status = status;
    updateLesson(entry.request, { ...changes, status });
  }

  private async reportMetrics(
    request: OfflineLectureRequest,
    { total }: LessonFile,
    startedAt: number,
  ): Promise<void> {
    const { rust, extInfo } = request;
    if (rust === undefined || rust === null) {
      return OfflineLog.info('lecture_download_metrics 此次任务没有rust参数，不打点');
    }
    // The download has waited for a class, and would look slow.
    if (bandwidth.releasedAt > startedAt) {
      return OfflineLog.info('lecture_download_metrics 此次任务暂停过 不打点', request.id);
    }
    const costTime = toTwoDecimals((Date.now() - startedAt) / 1000);
    const totalSize = toTwoDecimals(total / MEGABYTE);
    await this.dependencies.report({
      lessonId: extInfo.lessonId,
      name: 'lecture_download_metrics',
      downloadType: rust ? 'rust' : 'node',
      avgSpeed: toTwoDecimals(totalSize / Math.max(costTime, 0.01)),
      costTime,
      totalSize,
      threadNum: threadCountOf(request),
    });
  }
}

/** For other parts of the client. None of them listens yet. */
function announce(origin: OfflineLectureRequest, step: keyof typeof IInnerDownloadStatus, eventData: object) {
  const event = IInnerDownloadStatus[step];
  downloadEvent.emit(OFFLINE_EVENT.OFF_JOB_RESPONSE, { id: origin.id, event, eventData, origin });
}

const toTwoDecimals = (value: number) => Number(value.toFixed(2));
