/** Fetches the packages of coming lessons ahead of class, lesson after lesson, and leaves them packed. */
import { inBackground } from '../base/log/background';
import { DownloadLog } from '../base/log/logger';
import { bandwidth } from '../downloads/bandwidth';
import { IPreDownloadStatus, type ListedPackage, type PlacedPackage } from '../vocabulary';
import type { PreDownloadReport } from '../vocabulary/contracts/first-generation';
import { BatchTaskRunner } from './batch-task-runner';
import { checkDiskSpace } from './disk-space';
import { kilobytesOf } from './package-places';
import { sourceManager } from './source-manager';

export interface ComingLesson {
  id: number | string;
  lecture?: ListedPackage[];
  /** If this is set, the packages are in the two lists below, not in `lecture`, unless both are empty. */
  resourceSplitConfig?: unknown;
  softwarePackageList?: ListedPackage[] | null;
  resourcePackageList?: ListedPackage[] | null;
}

const BATCH_OPTIONS = { ignoreZip: true, whenErrorStop: false, parallel: 2, timeout: 30_000 };
/** The zips and their unpacked files together are at most this many times as large as the zips. */
const DISK_SPACE_FACTOR = 4;

export class ComingLessons {
  private _ready = false;
  /** The first lesson is the one that is being downloaded. */
  private downloadQueue: ComingLesson[] = [];
  private currentDownload: { id: number; runner: BatchTaskRunner } | undefined;
  /** All runners that still download: when one package of a lesson has failed, its runner goes on with the others. */
  private readonly runners = new Set<BatchTaskRunner>();
  private report: (report: PreDownloadReport) => void = () => {};
  /** A class needs the bandwidth, so the queue goes on after it. What a page asks for meanwhile comes at once. */
  private isPostponed = false;

  constructor() {
    // Stopped, not paused: the class may need the very package that is being downloaded.
    bandwidth.on('reserved', () => {
      const isWaitingForSignIn = !this._ready && this.downloadQueue.length > 0;
      this.isPostponed = this.currentDownload !== undefined || isWaitingForSignIn;
      this.stopRunners();
    });
    bandwidth.on('released', () => {
      if (this.isPostponed) this.tryNext();
    });
  }

  /** Lets downloads begin, also those of earlier requests. Called whenever a student has signed in. */
  _bootstrap(): void {
    DownloadLog.debug('runPreDownload ready');
    if (this._ready) return;
    this._ready = true;
    if (!this.isPostponed) this.tryNext();
  }

  /** Replaces an earlier request. The lesson that was being downloaded for that one is not reported. */
  startPreDownload(list: readonly ComingLesson[], report: (report: PreDownloadReport) => void): void {
    this.report = report;
    this.downloadQueue = [...list];
    void this.stopPreDownload();
    this.tryNext();
  }

  /** Stops the current download without a report. The queue then waits for the next request. */
  async stopPreDownload(id?: number | string): Promise<true> {
    if (id === undefined || Number(id) === this.currentDownload?.id) {
      this.stopRunners();
      this.isPostponed = false;
    }
    return true;
  }

  /** Ends all downloads, and reports the lesson that was under way, or the id 0 if there was none. */
  stop(): void {
    const id = this.currentDownload?.id ?? 0;
    this.stopRunners();
    this.downloadQueue = [];
    this.onLessonEnd(id, IPreDownloadStatus.STOP);
  }

  private stopRunners(): void {
    for (const runner of this.runners) runner.stop();
    this.currentDownload = undefined;
  }

  private tryNext(): void {
    const [lesson] = this.downloadQueue;
    this.isPostponed = false;
    if (this._ready && lesson) inBackground('packages ahead of class', this.downloadLesson(lesson));
  }

  private async downloadLesson(lesson: ComingLesson): Promise<void> {
    const id = Number(lesson.id);
    const items = itemsOf(lesson);
    DownloadLog.info('runPreDownload', id, items.map(({ extData }) => extData.sourceType).join(','));
    // The first failure, or the end, decides the lesson's status. What the batch reports after that is ignored.
    const finish = (status: IPreDownloadStatus) => {
      if (this.currentDownload?.runner === runner) this.onLessonEnd(id, status);
    };
    const runner = new BatchTaskRunner(items, BATCH_OPTIONS, {
      onError: () => finish(IPreDownloadStatus.FAIL),
      onEnd: () => finish(IPreDownloadStatus.SUCCESS),
    });
    this.currentDownload = { id, runner };
    this.runners.add(runner);
    if (items.length > 0 && (await hasDiskSpaceFor(items))) await runner.start();
    else finish(IPreDownloadStatus.FAIL);
    this.runners.delete(runner);
  }

  private onLessonEnd(id: number, status: IPreDownloadStatus): void {
    this.currentDownload = undefined;
    this.downloadQueue.shift();
    this.report({ id, status });
    this.tryNext();
  }
}

function itemsOf(lesson: ComingLesson): PlacedPackage[] {
  const { id, lecture, resourceSplitConfig, softwarePackageList, resourcePackageList } = lesson;
  const splitPackages = resourceSplitConfig
    ? [...(softwarePackageList ?? []), ...(resourcePackageList ?? [])]
    : [];
  const layout = { reSourceSplit: Boolean(resourceSplitConfig), hdSourceCopy: false };
  const items = sourceManager.formatSourceData(
    splitPackages.length > 0 ? splitPackages : lecture,
    id,
    layout,
  );
  return [...new Map(items.map(item => [item.fullPath, item])).values()];
}

function hasDiskSpaceFor(items: readonly PlacedPackage[]): Promise<boolean> {
  const kilobytes = kilobytesOf(items);
  return kilobytes === 0 ? Promise.resolve(true) : checkDiskSpace((kilobytes * DISK_SPACE_FACTOR) / 1024);
}

export const comingLessons = new ComingLessons();
