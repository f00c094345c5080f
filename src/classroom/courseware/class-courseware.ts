/** The courseware of a class: fetched on the way to it, when its page asks for the rest, and at once for a signal. */
import { commonData } from '../../base/class-data/common-data';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { fileKind } from '../../base/files/file-system';
import { inBackground } from '../../base/log/background';
import { DownloadLog } from '../../base/log/logger';
import { runtimeConfig } from '../../config';
import { FILE_SIZE_CHECKER } from '../../courseware/package-checks';
import { pathsInUse } from '../../courseware/package-places';
import { PackageRun, type PackageRunConfig, type PackageRunReceiver } from '../../courseware/package-run';
import { type LessonLayout, sourceManager } from '../../courseware/source-manager';
import { isUnpacked } from '../../downloads/package-store';
import { apmTool } from '../../monitoring/senders/apm';
import { grayControl } from '../../settings/gray-control';
import {
  type AllDoneItem,
  DownloadErrorEnum,
  IAPMToolPointName,
  ICheckerStatus,
  IFEDownloadEventType,
  type LectureDownloadEvent,
  type ListedPackage,
  OSKAL_KEY,
  type PlacedPackage,
  WhenErrorIgnoreSource,
} from '../../vocabulary';
import {
  dataSplitByTid,
  formatOriginResource,
  type LessonData,
  type LessonSourceLists,
} from './lesson-lists';

export interface AICoursewareData {
  softwarePackageList?: ListedPackage[];
  resourcePackageList?: ListedPackage[];
  /** Percent of the questions' packages that are fetched before class. */
  downloadVolume?: number;
  /** The question that the class has come to. */
  lastSendTid?: number | string;
  curResourceId: number | string;
}

export interface OptimizeConfig {
  open?: unknown;
  cosCpy?: unknown;
  preDownload?: unknown;
  classStep?: unknown;
}

/** The packages of the lesson that was asked for last. */
interface LessonSource {
  curResourceId?: number | string;
  resourcePackageList: PlacedPackage[];
  /** Packages that aren't needed before class. */
  idleDownloadList: PlacedPackage[];
}

const EMPTY_SOURCE: LessonSource = { resourcePackageList: [], idleDownloadList: [] };

/** The last event of a run is one of these. */
const LAST_EVENTS: readonly string[] = [
  IFEDownloadEventType.finish,
  IFEDownloadEventType.downloadError,
  IFEDownloadEventType.unzipError,
];

const typesOf = (items: readonly { sourceType: number }[]) =>
  items.map(({ sourceType }) => sourceType).join(',');

function summaryOf(lists: LessonSourceLists): string {
  const { resourceSplitConfig, sourceList, softwarePackageList, resourcePackageList, downloadVolume } = lists;
  if (!resourceSplitConfig) return `sourceList=${typesOf(sourceList)}`;
  const [programTypes, questionTypes] = [typesOf(softwarePackageList), typesOf(resourcePackageList)];
  return `softwarePackageList = ${programTypes} resourcePackageList=${questionTypes} downloadVolume=${downloadVolume}`;
}

export class ClassCourseware {
  /** The main run or the idle run; runs for single questions go on beside it. */
  private currentRun: PackageRun | undefined;
  /** The idle run stops for a question whose package is missing, and goes on after it. */
  private idleRunState: 'not asked for' | 'started' | 'interrupted' = 'not asked for';
  /** The main run of a live class. Its events go to the last caller of `runMIXRoomLectureDownload`. */
  private mixRun: PackageRun | undefined;
  private _cb: PackageRunReceiver | undefined;
  /** Whether a main run that began on the way to class is still going on. A page that asks for courseware joins it. */
  private startPredownloadRoom = false;
  /** The callbacks that wait for the packages of single questions, by the places of these packages. */
  private readonly questionReceivers = new Map<string, PackageRunReceiver[]>();
  /** Whether the lesson's questions are fetched as separate packages. */
  private _enableResourceSplit = false;
  private _source = EMPTY_SOURCE;

  init(): void {
    globalEventHub.on(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, () => {
      DownloadLog.info('下载过程中退出教室，停止下载课件');
      this.stopDownload();
      this._cb = undefined;
      pathsInUse.clear();
    });
  }

  /** Fails for data without a record for the current room. */
  runMIXRoomLectureDownload(data: LessonData, cb: PackageRunReceiver, pre?: boolean): void {
    this._cb = cb;
    if (!pre && this.startPredownloadRoom) {
      DownloadLog.info('[新进教室流程]: FE开始调用课件下载');
      return;
    }
    this.stopDownload();
    const list = this._formatData(data);
    this.startPredownloadRoom = Boolean(pre);
    const run = new PackageRun();
    this.mixRun = run;
    this.startRun(run, list, { ...this._getConfig(), ...(pre && { pre }) }, event => {
      if (run !== this.mixRun) return;
      this._cb?.(event);
      if (!isLast(event)) return;
      this.startPredownloadRoom = false;
      this._cb = undefined;
    });
  }

  runAIRoomLectureDownload(data: AICoursewareData, cb: PackageRunReceiver): void {
    DownloadLog.info('本次下载方案：新版下载 AI originData: ', JSON.stringify(data));
    this.stopDownload();
    this._enableResourceSplit = true;
    const list = this.splitPackages(data, { hdSourceCopy: false, reSourceSplit: true });
    const config = { ...this._getConfig(), unzipNoticeEarly: 0 };
    DownloadLog.info('本次下载方案：新版下载 AI config: ', JSON.stringify(config));
    this.startRun(new PackageRun(), list, config, cb);
  }

  /** Fetches the rest of the lesson, then calls `cb` once. Doesn't call it if the run fails to start or is stopped. */
  runMIXRoomLectureIdleDownload(
    options: object,
    cb: (allDoneList: AllDoneItem[]) => void,
    packages = this._source.idleDownloadList,
  ): void {
    const list = packages.filter(item => !this.questionReceivers.has(placeKeyOf(item)));
    DownloadLog.info('runMIXRoomLectureIdleDownload ', list);
    if (!this._enableResourceSplit || list.length === 0) {
      cb([]);
      return;
    }
    const config = { ...options, ...this._getConfig(), whenErrorStop: false, markPoint: false };
    this.idleRunState = 'started';
    this.startRun(new PackageRun(), list, config, ({ parameters }) => {
      if (parameters.allDoneList) cb(parameters.allDoneList);
    });
  }

  /** Fetches the package of a question whose signal waits. Stops the main run for it, and interrupts the idle run. */
  runLectureSingleDownload(tid: number, cb: PackageRunReceiver): void {
    const isIdleRunWanted = this.idleRunState !== 'not asked for';
    this.stopDownload();
    if (isIdleRunWanted) this.idleRunState = 'interrupted';
    const item = this.queryTidSource(tid);
    if (!item) {
      cb(createNotFoundEvent());
      return;
    }
    const placeKey = placeKeyOf(item);
    const waitingReceivers = this.questionReceivers.get(placeKey);
    if (waitingReceivers) {
      // Unpacking the package once more would replace the folder when the question is open already.
      waitingReceivers.push(cb);
      return;
    }
    DownloadLog.info('runLectureSingleDownload ', item);
    const receivers = [cb];
    this.questionReceivers.set(placeKey, receivers);
    const config = { ...this._getConfig(), parallel: 1, markPoint: false, unzipNoticeEarly: 0 };
    const whenFinished = new PackageRun().start([item], config, event => {
      if (isLast(event)) this.questionReceivers.delete(placeKey);
      for (const receive of receivers) receive(event);
      if (isLast(event)) this.continueIdleRun();
    });
    inBackground('package of a question', whenFinished);
  }

  /** Fetches what an interrupted idle run hasn't brought, unless another question still waits. */
  private continueIdleRun(): void {
    if (this.idleRunState !== 'interrupted' || this.questionReceivers.size > 0) return;
    const remainingPackages = this._source.idleDownloadList.filter(
      item => !fileKind(item.fullPath) || !isPackageUnpacked(item),
    );
    this.runMIXRoomLectureIdleDownload({}, () => {}, remainingPackages);
  }

  async checkSingleFinished(item: PlacedPackage): Promise<boolean> {
    const isZipDone = fileKind(item.fullPath) === 'file';
    const isUnzipDone = isPackageUnpacked(item);
    DownloadLog.info(
      `file=${item.targetPath} name=${item.fileName} isZipDone=${isZipDone} isUnzipDone=${isUnzipDone}`,
    );
    return isZipDone && isUnzipDone;
  }

  /** The package of a question, or false when the lesson has no packages for questions at all. */
  queryTidSource(tid: number): PlacedPackage | false | undefined {
    const { resourcePackageList } = this._source;
    return resourcePackageList.length > 0 && resourcePackageList.find(item => Number(item.tid) === tid);
  }

  /** Ends the main or the idle run. Packages of single questions go on. */
  stopDownload(): void {
    this.currentRun?.stop();
    this.idleRunState = 'not asked for';
    this.startPredownloadRoom = false;
  }

  /** Sends the further events of a live class's main run to another receiver. */
  reBindLectureDownloadCallBack(cb: PackageRunReceiver): void {
    this._cb = cb;
  }

  zozodAdOptimizeConfig(): OptimizeConfig {
    return grayControl.queryGrayConfig(OSKAL_KEY.ZOZODAD_OPTIMIZE) as OptimizeConfig;
  }

  _getMIXSourceTypeList(data: LessonData): ListedPackage[] {
    const { sourceList, softwarePackageList, resourcePackageList, resourceSplitConfig } =
      formatOriginResource(data);
    const isSplit = this.zozodAdOptimizeConfig().open && resourceSplitConfig;
    return isSplit ? [...softwarePackageList, ...resourcePackageList] : sourceList;
  }

  _getAISourceTypeList({ softwarePackageList, resourcePackageList }: AICoursewareData): ListedPackage[] {
    return [...(softwarePackageList ?? []), ...(resourcePackageList ?? [])];
  }

  private startRun(
    run: PackageRun,
    list: readonly PlacedPackage[],
    config: PackageRunConfig,
    cb: PackageRunReceiver,
  ): void {
    this.currentRun = run;
    DownloadLog.info('需要下载的资源类型：', typesOf(list.map(({ extData }) => extData)));
    inBackground('courseware of a class', run.start(list, config, cb));
  }

  private _formatData(data: LessonData): PlacedPackage[] {
    DownloadLog.info('originData: ', JSON.stringify(data));
    const lists = formatOriginResource(data);
    const { resourceSplitConfig, sourceList, curResourceId } = lists;
    const optimizeConfig = this.zozodAdOptimizeConfig();
    this._enableResourceSplit = Boolean(optimizeConfig.open && resourceSplitConfig);
    const version = this._enableResourceSplit ? '新版下载' : '旧版下载';
    DownloadLog.info(`本次下载方案：${version}`, JSON.stringify(optimizeConfig));
    DownloadLog.info(`本次课程 ${summaryOf(lists)}`);
    const layout = { hdSourceCopy: !optimizeConfig.cosCpy, reSourceSplit: Boolean(resourceSplitConfig) };
    const splitList = this.splitPackages(lists, layout);
    const list = this._enableResourceSplit
      ? splitList
      : sourceManager.formatSourceData(sourceList, curResourceId, layout);
    DownloadLog.debug('需要下载的资源类型：', JSON.stringify(list));
    inBackground('count of cached packages', this._checkCache(list));
    return list;
  }

  /** Returns the packages that are needed before class, and keeps the rest for later. */
  private splitPackages(data: AICoursewareData, layout: LessonLayout): PlacedPackage[] {
    const { softwarePackageList, resourcePackageList, curResourceId, lastSendTid, downloadVolume } = data;
    const software = sourceManager.formatSourceData(softwarePackageList, curResourceId, layout);
    const resources = sourceManager.formatSourceData(resourcePackageList, curResourceId, layout);
    const { mainList, idleList } = dataSplitByTid(resources, lastSendTid, downloadVolume);
    DownloadLog.info(`main list length =${mainList.length} idle list length =${idleList.length}`);
    this._source = { curResourceId, resourcePackageList: resources, idleDownloadList: idleList };
    return [...software, ...mainList];
  }

  /** Reports how much of a lesson is on the disk before its run. */
  private async _checkCache(list: readonly PlacedPackage[]): Promise<void> {
    const checks = await Promise.all(list.map(({ fullPath }) => FILE_SIZE_CHECKER(fullPath)));
    const cacheCount = checks.filter(({ status }) => status === ICheckerStatus.SUCCESS).length;
    DownloadLog.info(`需要下载的资源类型：${cacheCount} / ${list.length}`);
    const point = IAPMToolPointName.LECTURE_DOWNLOAD_CACHE;
    apmTool._log2APMV2({ point, cacheCount, fullCount: list.length });
  }

  private _getConfig(): PackageRunConfig {
    // The new way into class fetches more packages at once, and reports them before they are unpacked. Weak computers
    // don't.
    const isQuick =
      Boolean(grayControl.queryGrayConfig(OSKAL_KEY.NEW_GOCLASSROOM_FLOW_V2)) && !commonData.getLowDevice();
    return {
      timeout: 300_000,
      whenErrorStop: true,
      parallel: isQuick ? 3 : 2,
      ignoreSourceType: WhenErrorIgnoreSource,
      ignoreMD5Check: false,
      ignoreZip: false,
      markPoint: true,
      unzipNoticeEarly: isQuick ? 1 : 0,
      ...runtimeConfig.lectureDownload,
      curResourceId: this._source.curResourceId,
    };
  }
}

/** One zip may be unpacked for several questions, and one folder may hold the packages of several. */
const placeKeyOf = ({ fullPath, targetUnzipPath }: PlacedPackage) => `${fullPath} ${targetUnzipPath}`;

const isPackageUnpacked = ({ fullPath, targetUnzipPath, extData }: PlacedPackage) =>
  isUnpacked(fullPath, targetUnzipPath, { isShared: !extData.unzipRemovePath });

const isLast = ({ event }: LectureDownloadEvent) => LAST_EVENTS.includes(event);

const createNotFoundEvent = (): LectureDownloadEvent => ({
  event: IFEDownloadEventType.downloadError,
  parameters: {
    event: IFEDownloadEventType.downloadError,
    progress: 0,
    errNo: -1,
    errMsg: '没有找到对应资源！',
    errType: DownloadErrorEnum.ResourceError,
  },
});

export const classCourseware = new ClassCourseware();
