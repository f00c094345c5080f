/** Downloads of the home page: lessons one after the other, and single files beside them. */
import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { existenceKind } from '../../base/files/file-system';
import { freeMegabytes } from '../../base/files/file-utils';
import { endRemovals, removeFolder } from '../../base/files/whole-folders';
import { inBackground } from '../../base/log/background';
import { OfflineLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { messageOf } from '../../base/tools/failures';
import { Turns } from '../../base/tools/keyed-queue';
import { type Throttled, throttle } from '../../base/tools/throttle';
import type { Downloader } from '../../downloads/downloader';
import { installerNeedsHttps, storedInstaller } from '../../downloads/installer-place';
import {
  BusEvent,
  IInnerDownloadChannel,
  ILectureDownloadCodeNo,
  ILectureDownloadListStatus,
  LectureDownloadType,
  type LessonInfo,
  type OfflineLectureRecord,
  type OfflineLectureRequest,
} from '../../vocabulary';
import {
  LectureDownloader,
  type LessonEnd,
  type LessonFailure,
  type LessonProgress,
  noRoomFor,
  threadsOf,
} from './lesson-download';
import {
  bringAlong,
  cacheOfflineData2LocalData,
  getOfflineDataFromLocalData,
  isOfflineTransferDone,
  removeOffLineLectureFiles,
  scanLocalOffLineFile,
  setOfflineTransferDone,
} from './lesson-store';
import { DISK_MIN_SIZE, offlinePaths } from './offline-paths';
import { compatibleSanLiveFiles } from './old-lessons';
import { type FilePlace, NotesDownload, type NotesRequest, saveFile } from './single-files';

type Answer = Record<string, unknown>;

export interface DownloadedLessonsNeeds {
  /** To the home page; nobody hears when it isn't there. */
  send(channel: string, message: unknown): void;
  /** Whether the page tries a failed lesson again by itself. */
  retriesFailed(): unknown;
  /** Folders that an older client had chosen are known. */
  foldersAreKnown(): Promise<void>;
  /** Takes the figures of a finished lesson, and adds those of the computer. */
  report(figures: Answer): Promise<void>;
}

interface Lesson {
  record: Partial<OfflineLectureRecord>;
  status: ILectureDownloadListStatus;
}
interface Run {
  download: LectureDownloader;
  startedAt: number;
  hasPaused: boolean;
}

const { ING, PENDING, STOP, ERROR, USERPAUSE, FINISH } = ILectureDownloadListStatus;
const { SUCCESS, UserPause, Failed } = ILectureDownloadCodeNo;
const STORE_INTERVAL = 2000;
const MEGABYTE = 1024 * 1024;
/** Brothers and sisters may have the same lesson. */
const keyOf = ({ id, extInfo }: { id?: string; extInfo?: { uid?: unknown } }) => `${extInfo?.uid}_${id}`;
/** The home page knows a lesson by its id alone: that of a student who has signed out would count as the next one's. */
function isHeard({ extInfo }: OfflineLectureRequest): boolean {
  const uid = Number(appState.getState(STATE.USER.UID));
  return !uid || !extInfo.uid || Number(extInfo.uid) === uid;
}
const rounded = (value: number) => Number(value.toFixed(2));

/** A page names a folder; the file itself only where the client has told it to put an installer. */
function placeOf(path = ''): FilePlace {
  if (path && path === storedInstaller()) {
    return { folder: dirname(path), fileName: basename(path), onlyHttps: installerNeedsHttps() };
  }
  return { folder: existenceKind(path) === 'dir' ? path : offlinePaths.getOfflineNormalPath() };
}

export class DownloadedLessons {
  private ready: Promise<void>;
  /** Students whose lessons are as the disk has them. */
  private readonly scanned = new Set<string>();
  private readonly queue = new Turns();
  /** These three by student and lesson. */
  private readonly lessons = new Map<string, Lesson>();
  /** The last request for each lesson: earlier ones that still wait have no turn of their own. */
  private readonly requests = new Map<string, OfflineLectureRequest>();
  private readonly runs = new Map<string, Run>();
  private readonly files = new Set<Downloader>();
  private readonly notes = new NotesDownload();
  private readonly storeProgress: Throttled<string>;

  constructor(private readonly needs: DownloadedLessonsNeeds) {
    this.storeProgress = throttle(STORE_INTERVAL, key => {
      const lesson = this.lessons.get(key);
      // One that was paused may be deleted by now, and would be back.
      if (lesson?.status === ING || lesson?.status === PENDING) this.store(lesson.record, lesson.status);
    });
    this.ready = this.init();
  }

  /** A student may not have been the last one whom this computer knew. */
  studentSignedIn(): void {
    this.ready = this.ready.then(() => this.scan());
  }

  async startDownload(asked: OfflineLectureRequest): Promise<void> {
    await this.ready;
    if (asked.type === LectureDownloadType.NORMAL) return this.downloadNormal(asked);
    OfflineLog.info('Starting download ', asked.id);
    const uid = appState.getState(STATE.USER.UID);
    // A page that tells nothing of the lesson means one of the student who is signed in.
    const request = { ...asked, extInfo: asked.extInfo ?? { uid } };
    const stored = getOfflineDataFromLocalData(uid)[request.id];
    // What is remembered of a lesson that the student has deleted would show the new one as whole.
    if (!stored) this.lessons.delete(keyOf(request));
    const extInfo = { ...request.extInfo, ...stored?.extInfo };
    this.updateIDStatus(PENDING, { ...request, ...stored, extInfo });
    this.requests.set(keyOf(request), request);
    inBackground(
      'lesson',
      this.queue.take('lessons', () => this.startOne(request)),
    );
  }

  async stopDownload({ id }: { id: string }): Promise<void> {
    await this.ready;
    const own = keyOf({ id, extInfo: { uid: appState.getState(STATE.USER.UID) } });
    const others = [...this.lessons.keys()].filter(key => key.endsWith(`_${id}`));
    this.handleNowPause(this.lessons.has(own) ? own : (others.at(-1) ?? own));
  }

  /** Those that are coming, or wait for their turn, are given up first: they, or their folders, would be back. */
  async remove(uid: string, ids: unknown[]): Promise<unknown[]> {
    await this.ready;
    for (const key of ids.map(id => keyOf({ id: String(id), extInfo: { uid } }))) {
      this.requests.delete(key);
      if (this.lessons.get(key)?.status === ING) this.handleNowPause(key);
      await this.runs.get(key)?.download.stop();
    }
    return removeOffLineLectureFiles(uid, ids);
  }

  async downloadNotes(request: NotesRequest): Promise<void> {
    await this.ready;
    const { _nid } = request;
    await this.notes.start(request, {
      progress: stats => this.sendProgress({ _nid, ...stats }),
      end: file => this.sendResult({ _nid, ...file }),
    });
  }

  /** When the client quits, or somebody needs the line. */
  setAllStop(): void {
    for (const [key, lesson] of this.lessons) {
      if (lesson.status === PENDING) lesson.status = STOP;
      else if (lesson.status === ING) this.handleNowPause(key, STOP);
    }
    for (const file of this.files) file.stop();
    this.notes.stop();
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
    if (!isOfflineTransferDone()) inBackground('older lessons', this.takeOverOldLessons());
  }

  /** Once for each student, before anything is on its way: what a killed run was fetching is not coming any more. */
  private async scan(): Promise<void> {
    const uid = String(appState.getState(STATE.USER.UID));
    if (this.scanned.has(uid)) return;
    this.scanned.add(uid);
    await scanLocalOffLineFile(uid).catch(error =>
      OfflineLog.error('初始化 检测本地离线文件失败', messageOf(error)),
    );
  }

  /** The flag stands when all have moved: a client that is killed meanwhile goes on at its next start. */
  private async takeOverOldLessons(): Promise<void> {
    OfflineLog.info('迁移旧数据');
    try {
      await compatibleSanLiveFiles();
      setOfflineTransferDone(true);
    } catch (error) {
      setOfflineTransferDone(false);
      OfflineLog.error('迁移旧数据失败', messageOf(error));
    }
  }

  private async startOne(request: OfflineLectureRequest): Promise<void> {
    const { id } = request;
    const key = keyOf(request);
    const leftBehind = await bringAlong(request.extInfo.uid, id);
    // The student may have made room since the last lesson. A drive that has been pulled out isn't full.
    const free = await freeMegabytes(offlinePaths.getOfflineVideoPath(), DISK_MIN_SIZE);
    const status = this.lessons.get(key)?.status;
    if (status === STOP || this.requests.get(key) !== request) return;
    OfflineLog.info(`start queue: ${id}`);
    if (status === USERPAUSE) {
      this.fail(request, { ...request, code: UserPause, errmsg: '用户主动停止下载' });
    } else if (free < DISK_MIN_SIZE) {
      this.fail(request, { ...noRoomFor(request) });
    } else {
      this.updateIDStatus(ING, request);
      await this.run(request);
      const isWhole = this.lessons.get(key)?.status === FINISH;
      if (leftBehind && isWhole) inBackground('lesson in its former folder', removeFolder(leftBehind));
    }
  }

  /** Settles when the lesson has ended, failed or stopped. */
  private run(request: OfflineLectureRequest): Promise<void> {
    const { id } = request;
    return new Promise(over => {
      const download = new LectureDownloader(request, {
        progress: progress => this.tellProgress(request, progress),
        info: info => this.keepInfo(request, info),
        end: end => {
          this.complete(request, end);
          over();
        },
        error: failure => {
          this.fail(request, { ...failure });
          over();
        },
        stop: () => {
          OfflineLog.info('download stop ', id);
          this.answer('JSAPI_SUB_STOP_RECALL', { code: SUCCESS, id });
          over();
        },
      });
      this.runs.set(keyOf(request), { download, startedAt: Date.now(), hasPaused: false });
      inBackground('lesson download', download.start());
    });
  }

  private tellProgress(request: OfflineLectureRequest, progress: LessonProgress): void {
    if (isHeard(request)) this.sendProgress({ id: request.id, ...progress });
    const { path, total, current } = progress;
    const key = keyOf(request);
    const lesson = this.lessons.get(key);
    if (lesson) lesson.record = { ...lesson.record, path, total, current };
    this.storeProgress(key);
  }

  private keepInfo(request: OfflineLectureRequest, info: Partial<LessonInfo>): void {
    const status = this.lessons.get(keyOf(request))?.status ?? ING;
    this.updateIDStatus(status, { ...request, extInfo: { ...request.extInfo, ...info } });
  }

  private complete(request: OfflineLectureRequest, end: LessonEnd): void {
    const { id } = request;
    OfflineLog.info('end downloading', id);
    this.storeProgress.cancel();
    this.updateIDStatus(FINISH, { ...request, ...end });
    if (isHeard(request)) this.sendResult({ id, errmsg: '下载完成', ...end });
    inBackground('lesson figures', this.report(request, end));
  }

  private fail(request: OfflineLectureRequest, failure: LessonFailure & Answer): void {
    const { id } = request;
    OfflineLog.error('download error ', id, failure.code, failure.errmsg);
    this.updateIDStatus(failure.code === UserPause ? USERPAUSE : ERROR, { ...request, ...failure, id });
    if (isHeard(request)) this.sendResult({ ...failure, id });
  }

  private handleNowPause(key: string, status: ILectureDownloadListStatus = USERPAUSE): void {
    const lesson = this.lessons.get(key);
    const run = this.runs.get(key);
    const record: Lesson['record'] = lesson?.record ?? {};
    const { id = '' } = record;
    OfflineLog.info('handleNowPause', key, status);
    // A lesson that was asked for once more while it comes counts as waiting.
    if (run && (lesson?.status === ING || lesson?.status === PENDING)) {
      run.hasPaused = true;
      void run.download.stop();
    } else if (lesson?.status === ERROR) {
      this.answer('JSAPI_SUB_STOP_RECALL', { code: SUCCESS, id });
    }
    this.lessons.set(key, { record, status });
    const isKept = getOfflineDataFromLocalData(record.extInfo?.uid)[id] !== undefined;
    // A page that is loaded anew reads there what goes on. A lesson that is whole stays so, and a deleted one away.
    if (isKept && lesson?.status !== FINISH) this.store(record, status);
  }

  /** What is known of the lesson grows; each step is stored. */
  private updateIDStatus(status: ILectureDownloadListStatus, news: OfflineLectureRequest): void {
    const key = keyOf(news);
    const known = this.lessons.get(key)?.record;
    const record = { ...known, ...news, extInfo: { ...known?.extInfo, ...news.extInfo } };
    this.lessons.set(key, { record, status });
    this.store(record, status);
  }

  private store(record: Partial<OfflineLectureRecord>, status: ILectureDownloadListStatus): void {
    const { id = '', current = 0, total = 0, extInfo = { uid: '' } } = record;
    cacheOfflineData2LocalData({ ...record, id, extInfo, status, current, total });
  }

  /** Beside the queue, and nowhere recorded. */
  private downloadNormal({ id, url, path }: OfflineLectureRequest): void {
    const file = saveFile(
      { url, ...placeOf(path) },
      {
        // Pages show this one in kilobytes a second, that of notes in bytes.
        progress: stats => this.sendProgress({ id, ...stats, speed: Math.round(stats.speed / 1024) }),
        end: ({ filePath, totalSize }) => {
          this.files.delete(file);
          this.sendResult({ id, path: filePath, total: totalSize, current: totalSize });
        },
        error: () => {
          this.files.delete(file);
          this.sendResult({ id, code: Failed });
        },
      },
    );
    this.files.add(file);
  }

  /** Figures of a lesson that came in one go. */
  private async report(request: OfflineLectureRequest, { total }: LessonEnd): Promise<void> {
    const run = this.runs.get(keyOf(request));
    const { rust, extInfo } = request;
    if (rust === undefined || rust === null) {
      OfflineLog.info('lecture_download_metrics 此次任务没有rust参数，不打点');
    } else if (!run || run.hasPaused) {
      OfflineLog.info('lecture_download_metrics 此次任务暂停过 不打点', request.id);
    } else {
      const costTime = rounded((Date.now() - run.startedAt) / 1000);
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

  private sendResult(fields: Answer): void {
    this.answer('JSAPI_SUB_DONE_RECALL', { code: SUCCESS, ...fields, type: 'done' });
  }

  private sendProgress(fields: Answer): void {
    this.answer('JSAPI_SUB_PROGRESS_RECALL', { code: SUCCESS, type: 'progress', speed: 1000, ...fields });
  }

  private answer(subEvent: keyof typeof IInnerDownloadChannel, data: Answer): void {
    this.needs.send(BusEvent.IpcLectureDownloadChannel, {
      event: IInnerDownloadChannel.JSAPI_RECALL,
      data: { subEvent: IInnerDownloadChannel[subEvent], data },
      openCdnRetry: this.needs.retriesFailed(),
    });
  }
}
