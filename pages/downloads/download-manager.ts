import { reactive } from 'vue';
import { createUniqueTimestamp } from '../../src/bridge/page/unique-timestamp';
import { ILectureDownloadCodeNo } from '../../src/vocabulary/downloaded-lessons';
import { Events } from '../../src/vocabulary/emitter';
import type { DownloadDone, DownloadHost, DownloadNews, DownloadProgress } from './download-host';
import { type CachedCourses, CacheStatus, isSmallGroup, type PlaybackDownloadItem } from './lessons';
import {
  addToCourse,
  formatPercent,
  getWatchedPercent,
  type SortedDownloads,
  singleFilmKeyOf,
  sortOut,
  toWholeMegabytes,
} from './sort-out';
import { getLocalItem, setLocalItem } from './stored-lists';

export interface DownloadDependencies {
  /** The student who is signed in. */
  uid(): string;
  host: DownloadHost;
}

interface DownloadEvents {
  /** Lessons were removed from the lists. They come back if the client can't delete them. */
  delete_cache_files: [PlaybackDownloadItem[]];
}

const { SUCCESS, UserPause, DISKError } = ILectureDownloadCodeNo;
/** What becomes of a lesson whose download has ended with this code. All other codes mean that it has failed. */
const STATUS_AFTER: Readonly<Record<number, CacheStatus>> = {
  [SUCCESS]: CacheStatus.finished,
  [UserPause]: CacheStatus.paused,
  [DISKError]: CacheStatus.diskFull,
};
const KILOBYTES_PER_MEGABYTE = 1024;

/** The student's downloads. Both lists are reactive: `unEndFiles` and `endedFiles`. */
export class PlaybackDownloadManager extends Events<DownloadEvents> {
  readonly unEndFiles = reactive<PlaybackDownloadItem[]>([]);
  readonly endedFiles = reactive<CachedCourses>({});
  private downloadingId: string | undefined;
  /** The host hasn't confirmed these pauses yet. A lesson that is started again meanwhile is no longer among them. */
  private readonly idsBeingPaused = new Set<string>();
  /** The host still lists these lessons. */
  private readonly idsBeingDeleted = new Set<string>();
  private deletionCount = 0;

  constructor(private readonly dependencies: DownloadDependencies) {
    super();
  }

  /** Reads both lists again. Returns false if the host couldn't list the lessons; what is shown then stays. */
  async getCacheFiles(): Promise<boolean> {
    const uid = this.dependencies.uid();
    const { deletionCount } = this;
    const listedLessons = await this.dependencies.host.listLessons(uid);
    if (!listedLessons) return false;
    // Lessons were deleted while the host answered, and may still be on its list: it is read again.
    if (deletionCount !== this.deletionCount) return this.getCacheFiles();
    const lessons = listedLessons.filter(({ id }) => !this.idsBeingDeleted.has(id));
    const { unfinished, finished } = sortOut(lessons, getLocalItem('download_loading_list')[uid] ?? []);
    const records = getLocalItem('vod_player_record_list');
    for (const lesson of Object.values(finished).flatMap(course => course.lessons)) {
      lesson.playProgress = getWatchedPercent(lesson, records);
    }
    // For the lesson that is being downloaded, the progress reported so far is newer than the host's record.
    const runningItem = this.findUnfinished(this.downloadingId);
    this.showLists({
      unfinished: unfinished.map(item => (runningItem && item.id === runningItem.id ? runningItem : item)),
      finished,
    });
    // Not awaited: the list is shown at once, and stays as it is if the service can't be reached.
    this.dependencies.host
      .addCourseFacts?.(this.endedFiles)
      .catch(error => console.error('facts of courses', error));
    return true;
  }

  /**
   * Returns whether the lesson is being downloaded now. A lesson that is started from a course's list waits for the
   * running download; any other one takes its place.
   */
  async startDownload(lesson: PlaybackDownloadItem, from?: 'course'): Promise<boolean> {
    const item = this.findUnfinished(lesson.id) ?? this.addUnfinished(lesson);
    if (this.downloadingId === item.id) return true;
    this.idsBeingPaused.delete(item.id);
    if (this.downloadingId && from === 'course') {
      item.cacheStatus = CacheStatus.waiting;
      return false;
    }
    if (this.downloadingId) void this.stopDownload();
    this.downloadingId = item.id;
    item.cacheStatus = CacheStatus.downloading;
    const sizeMB = await this.dependencies.host.start(item, news => this.downloadCb(news));
    if (sizeMB === undefined) {
      this.markStopped(item, CacheStatus.failed);
      this.startNext({ afterFailure: true });
    } else item.VideoSize = sizeMB;
    return sizeMB !== undefined;
  }

  async stopDownload(id = this.downloadingId): Promise<void> {
    if (!id) return;
    this.idsBeingPaused.add(id);
    await this.dependencies.host.stop(id);
    const item = this.findUnfinished(id);
    if (this.idsBeingPaused.delete(id) && item) this.markStopped(item, CacheStatus.paused);
  }

  /** Removes the lessons from the lists at once. Those that the host could not delete come back after its answer. */
  async deleteFiles(ids: readonly string[]): Promise<void> {
    const wasDownloading = this.downloadingId !== undefined && ids.includes(this.downloadingId);
    if (wasDownloading) void this.stopDownload();
    for (const id of ids) {
      this.idsBeingDeleted.add(id);
      this.removeFromLists(id);
    }
    const deletedIds = await this.dependencies.host.remove(this.dependencies.uid(), [...ids]);
    for (const id of ids) this.idsBeingDeleted.delete(id);
    this.deletionCount++;
    if (deletedIds.length < ids.length) await this.getCacheFiles();
    // The next lesson starts only in the place of one that was being downloaded. Otherwise the student has paused the
    // others.
    if (wasDownloading) this.startNext();
  }

  /** Pauses the running download, and empties the lists until they are read again. */
  resetCacheStatus(): void {
    void this.stopDownload();
    this.downloadingId = undefined;
    this.showLists({ unfinished: [], finished: {} });
  }

  downloadCb(news: DownloadNews): void {
    if (news.type === 'progress') this.showProgress(news);
    else if (news.type === 'done') this.onDone(news);
    else console.log('undefined case', (news as { type?: unknown }).type);
  }

  private showLists({ unfinished, finished }: SortedDownloads): void {
    this.unEndFiles.splice(0, this.unEndFiles.length, ...unfinished);
    for (const courseId of Object.keys(this.endedFiles)) delete this.endedFiles[courseId];
    Object.assign(this.endedFiles, finished);
  }

  private findUnfinished(id: string | undefined): PlaybackDownloadItem | undefined {
    return this.unEndFiles.find(item => item.id === id);
  }

  private addUnfinished(lesson: PlaybackDownloadItem): PlaybackDownloadItem {
    const { lessonVideo, lessonName, expireTime, videoExpireFlag } = lesson as { [field: string]: unknown };
    const item = {
      url: lessonVideo as string,
      title: lessonName as string,
      valueDate: expireTime,
      expireFlag: videoExpireFlag,
      cacheStatus: CacheStatus.waiting,
      current: 0,
      total: 0,
      progress: '0%',
      path: '',
      ...lesson,
      id: lesson.id || String(createUniqueTimestamp()),
    };
    this.unEndFiles.push(item);
    this.updateStartedList(items => [...items, item]);
    return this.findUnfinished(item.id)!;
  }

  /** The list of downloads that pages have started is kept for each student. */
  private updateStartedList(change: (items: PlaybackDownloadItem[]) => PlaybackDownloadItem[]): void {
    const uid = this.dependencies.uid();
    const listsByStudent = getLocalItem('download_loading_list');
    setLocalItem('download_loading_list', { ...listsByStudent, [uid]: change(listsByStudent[uid] ?? []) });
  }

  private showProgress({ id, current, total, speed = 0 }: DownloadProgress): void {
    this.updateStartedList(items => items.filter(item => String(item.id) !== id));
    const item = this.findUnfinished(id);
    // The last report of a download's progress can come after the lesson was deleted.
    if (!item) return;
    // The last report of a lesson that another one has replaced can come late.
    this.downloadingId ??= id;
    const sizeMB = Number(item.VideoSize) || toWholeMegabytes(total);
    item.cacheStatus = CacheStatus.downloading;
    item.VideoSize = sizeMB;
    item.total = sizeMB;
    // The total size can be unknown, and is 0 then.
    item.current = (total > 0 ? (Math.min(current, total) * sizeMB) / total : 0).toFixed(1);
    item.progress = formatPercent(current, total);
    item.speed = formatSpeed(speed);
  }

  private onDone({ id, code, path }: DownloadDone): void {
    if (this.downloadingId === id) this.downloadingId = undefined;
    const item = this.findUnfinished(id);
    if (!item) return;
    this.markStopped(item, STATUS_AFTER[code] ?? CacheStatus.failed);
    if (item.cacheStatus === CacheStatus.finished) {
      this.unEndFiles.splice(this.unEndFiles.indexOf(item), 1);
      addToCourse(this.endedFiles, { ...item, path });
      this.startNext();
    } else if (item.cacheStatus !== CacheStatus.paused) {
      this.updateStartedList(items =>
        items.map(lesson =>
          String(lesson.id) === id ? { ...lesson, cacheStatus: CacheStatus.failed } : lesson,
        ),
      );
      if (item.cacheStatus !== CacheStatus.diskFull) this.startNext({ afterFailure: true });
    }
  }

  private markStopped(item: PlaybackDownloadItem, status: CacheStatus): void {
    item.cacheStatus = status;
    item.speed = '';
    if (this.downloadingId === item.id) this.downloadingId = undefined;
  }

  /**
   * Starts a paused lesson or, without one, a waiting one. After a failure paused lessons stay paused: without a
   * network each would fail in turn.
   */
  private startNext({ afterFailure = false } = {}): void {
    if (this.downloadingId) return;
    const findByStatus = (status: CacheStatus) => this.unEndFiles.find(item => item.cacheStatus === status);
    const nextLesson =
      (afterFailure ? undefined : findByStatus(CacheStatus.paused)) ?? findByStatus(CacheStatus.waiting);
    if (nextLesson) void this.startDownload(nextLesson);
  }

  private removeFromLists(id: string): void {
    if (this.downloadingId === id) this.downloadingId = undefined;
    const index = this.unEndFiles.findIndex(item => item.id === id);
    const removedLessons = index >= 0 ? this.unEndFiles.splice(index, 1) : [];
    this.updateStartedList(items => items.filter(item => String(item.id) !== id));
    for (const [courseId, course] of Object.entries(this.endedFiles)) {
      const lesson = course.lessons.find(item => item.id === id);
      if (!lesson) continue;
      if (!isSmallGroup(lesson)) forgetPosition(lesson);
      removedLessons.push(...course.lessons.splice(course.lessons.indexOf(lesson), 1));
      if (course.lessons.length === 0) delete this.endedFiles[courseId];
    }
    if (removedLessons.length > 0) this.emit('delete_cache_files', removedLessons);
  }
}

/** Deletes the stored position, so that the lesson starts from the beginning when it is downloaded again. */
function forgetPosition(lesson: PlaybackDownloadItem): void {
  const records = getLocalItem('vod_player_record_list');
  delete records[`${lesson.lessonId}`];
  delete records[singleFilmKeyOf(lesson)];
  setLocalItem('vod_player_record_list', records);
}

const formatSpeed = (kilobytes: number): string =>
  kilobytes > KILOBYTES_PER_MEGABYTE
    ? `${(kilobytes / KILOBYTES_PER_MEGABYTE).toFixed(1)}M`
    : `${kilobytes}K`;
