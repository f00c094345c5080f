/** Where the packages of a lesson go, and where they are: from the service's list to the folders that pages open. */
import { appendFile, mkdir, readdir } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { numberOf } from '../base/class-data/source-types';
import { fileKind } from '../base/files/file-system';
import { isPlainName } from '../base/files/plain-names';
import { finishRemovals } from '../base/files/whole-folders';
import { inBackground } from '../base/log/background';
import { DownloadLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { APP_USER_LOCAL_DOWNLOAD_PATH, APP_USER_LOCAL_LECTURE_PATH } from '../config';
import { heavyWork } from '../downloads/heavy-work';
import {
  type ContainerPackage,
  type ListedPackage,
  type PackageFolder,
  PCIgnoreSourceType,
  type PlacedPackage,
  type ReadyPackage,
  sourceNameNoMap,
  sourceTypeConfig,
  THEMESourceType,
  UNKNOWN_SOURCE_TYPE,
} from '../vocabulary';
import { getDiskSize } from './disk-space';
import { theme } from './lesson-themes';
import { ZIP_EXPIRES } from './package-checks';
import { handleHDSource } from './package-contents';
import { digestOf, pathsInUse, placePackage } from './package-places';
import {
  findSourceFromCode,
  isCocos,
  isCode,
  isHD,
  isSource,
  queryContainerNameByType,
} from './source-rules';

type LessonId = number | string;

/** How a lesson's packages lie on the disk. */
export interface LessonLayout {
  /**
   * True: each HD package has its own folder, and is copied into the game engine. False: all share one folder, which
   * the engine loads.
   */
  hdSourceCopy?: boolean;
  /** Each question's resources have their own folder. */
  reSourceSplit?: boolean;
}

type LessonPaths = Record<string, PackageFolder>;

const { H5SOURCE, AI, UI_CONFIG, COCOS, CONTAINER_SHULT_GRID } = sourceNameNoMap;
const HD = 'HD';
/** Old packages are deleted so long after the start. Until then the student needs the disk. */
const CLEANUP_DELAY_MS = 60_000;
/** With fewer days, what all lessons share would be downloaded each day on a disk that is always nearly full. */
const CLEANUP_KEPT_DAYS = 7;
/** Kept free for the next classes, for downloaded lessons and for other programs. */
const SPARE_MEGABYTES = 5000;

const joinFolderPath = (...names: string[]) => join(...names) + sep;
const sourceTypeOf = ({ extData }: ReadyPackage) => extData.sourceType;
/** Deletes a folder in the download process, because its thousands of files would block the main process. */
const removeFolder = (path: string): Promise<void> => heavyWork.run('remove', path);

export class SourceManager {
  readonly zipPath = APP_USER_LOCAL_DOWNLOAD_PATH;
  readonly lecturePath = APP_USER_LOCAL_LECTURE_PATH;
  private readonly layouts = new Map<string, LessonLayout>();
  private readonly sourceTypePathCache = new Map<string, LessonPaths>();

  init(): void {
    for (const parent of [dirname(this.lecturePath), this.lecturePath])
      inBackground('packages of an earlier run', finishRemovals(parent, removeFolder));
    setTimeout(
      () => inBackground('packages of earlier weeks', this.freeDiskSpace(SPARE_MEGABYTES, CLEANUP_KEPT_DAYS)),
      CLEANUP_DELAY_MS,
    ).unref();
  }

  /**
   * Deletes packages of earlier classes until more than so many megabytes are free, and returns whether they are. Those of
   * the last `keptDays` stay. Without this the packages of a school year would fill the disk, and then no class opens.
   */
  async freeDiskSpace(neededMegabytes: number, keptDays = 1): Promise<boolean> {
    await heavyWork.run('clear', {
      zipsFolder: this.zipPath,
      lessonsFolder: this.lecturePath,
      usedPaths: [...theme.storedFolders, ...pathsInUse],
      expiredDays: ZIP_EXPIRES,
      neededMegabytes,
      keptDays,
    });
    return neededMegabytes < (await this.getCacheDiskSpace());
  }

  /** Without a layout, the lesson keeps the one that it has. */
  formatSourceData(
    items: readonly ListedPackage[] | undefined,
    lessonId: LessonId,
    layout = this.layoutOf(lessonId),
  ): PlacedPackage[] {
    if (!items?.length) return [];
    this.layouts.set(String(lessonId), layout);
    return items
      .filter(({ sourceType }) => !PCIgnoreSourceType.includes(numberOf(sourceType)))
      .map(item => this.formatItem(item, String(lessonId), layout));
  }

  /** Remembers where a run has unpacked the lesson's packages, beside what earlier runs have. */
  cacheSourceTypePath(results: readonly ReadyPackage[], lessonId?: LessonId): LessonPaths {
    if (!lessonId) {
      console.log('cacheSourceTypePath no id input!!!');
      return {};
    }
    const id = String(lessonId);
    const { hdSourceCopy } = this.layoutOf(id);
    const paths: LessonPaths = { ...this.sourceTypePathCache.get(id) };
    for (const result of results) {
      if (!isHD(sourceTypeOf(result))) paths[sourceTypeOf(result)] = this.entryOf(result, id);
    }
    if (!hdSourceCopy) paths[HD] = { path: this.makeHDPath(id), sourceTypeName: HD, sourceType: 0 };
    this.sourceTypePathCache.set(id, paths);
    return paths;
  }

  getSourceTypePathCache(lessonId: LessonId): LessonPaths | undefined {
    return this.sourceTypePathCache.get(String(lessonId));
  }

  /** The programs of a lesson with their resources, in the order in which their containers are stacked. */
  getNowRuntimeContainerConf(lessonId: LessonId): ContainerPackage[] {
    try {
      const paths = this.getSourceTypePathCache(lessonId) ?? {};
      const containers = Object.keys(paths)
        .map(Number)
        .filter(type => isCode(type) || isCocos(type) || type === CONTAINER_SHULT_GRID)
        .sort((a, b) => a - b)
        .map(type => this.containerOf(type, paths, String(lessonId)));
      DownloadLog.info('getNowRuntimeContainerConf', containers);
      return containers;
    } catch (error) {
      DownloadLog.error('getNowRuntime error', messageOf(error));
      return [];
    }
  }

  /** What pages are told of a finished run. */
  makeSourcePathData2FE(
    results: readonly ReadyPackage[],
    lessonId: LessonId,
  ): { uiPackagePath: string; AIModelPath: string } {
    const paths = this.getSourceTypePathCache(lessonId);
    const pathOf = (type: number) =>
      (paths ? paths[type]?.path : results.find(result => sourceTypeOf(result) === type)?.targetUnzipPath) ??
      '';
    return { uiPackagePath: pathOf(UI_CONFIG), AIModelPath: pathOf(AI) };
  }

  /** Puts the HD packages into the game engine, where the lesson's layout wants copies. */
  async handleCocosAsset(results: readonly ReadyPackage[], lessonId: LessonId): Promise<void> {
    const gameEngine = results.find(result => sourceTypeOf(result) === COCOS);
    if (!gameEngine || !this.layoutOf(lessonId).hdSourceCopy) return;
    await handleHDSource(
      results.filter(result => isHD(sourceTypeOf(result))),
      gameEngine,
    );
  }

  makeHDPath(lessonId: LessonId): string {
    return joinFolderPath(this.lecturePath, String(lessonId), `${HD}_${lessonId}`);
  }

  /**
   * Deletes all zips, and the unpacked packages of all lessons but the open ones, which need theirs for their next questions.
   * Empty files take the place of the zips in use: without one, a package counts as missing, and its question would wait for
   * another download.
   */
  async removeSourceCache(openLessonIds: readonly unknown[]): Promise<void> {
    const lessonNames = await readdir(this.lecturePath).catch(() => []);
    // Downloaded lessons have their themes in folders named after the type of theme, and never load them again.
    const keptNames = [...openLessonIds.map(String), ...THEMESourceType.map(type => sourceTypeConfig[type])];
    const closedNames = lessonNames.filter(name => !keptNames.includes(name));
    for (const name of closedNames) await removeFolder(join(this.lecturePath, name));
    const usedZipPaths = [...pathsInUse].filter(path => fileKind(path) === 'file');
    await removeFolder(this.zipPath);
    for (const usedZipPath of usedZipPaths) {
      await mkdir(dirname(usedZipPath), { recursive: true });
      await appendFile(usedZipPath, '');
    }
  }

  /** Free megabytes where the packages go. */
  getCacheDiskSpace(): Promise<number> {
    return getDiskSize();
  }

  private layoutOf(lessonId: LessonId): LessonLayout {
    return this.layouts.get(String(lessonId)) ?? { hdSourceCopy: true };
  }

  private formatItem(item: ListedPackage, id: string, layout: LessonLayout): PlacedPackage {
    const sourceType = numberOf(item.sourceType) || UNKNOWN_SOURCE_TYPE;
    const digest = digestOf(item);
    const isBundle = isHD(sourceType) && !layout.hdSourceCopy;
    const isSplit = Boolean(layout.reSourceSplit) && isSource(sourceType);
    const tid = isSplit ? String(item.tid ?? '') : '';
    const relativeFolder = isSplit ? join(String(sourceType), tid) : `${sourceType}_${digest}`;
    // A package whose name would lead to another folder gets no place on the disk, so it fails before it is downloaded.
    const isSafe = [id, digest, tid || digest].every(isPlainName);
    const ownFolder = isSafe ? join(this.lecturePath, id, relativeFolder) : '';
    const targetUnzipPath = isBundle && isSafe ? this.makeHDPath(id) : ownFolder;
    return placePackage(item, {
      lessonId: id,
      // Resources that belong to no question lie beside the questions' folders, because pages look for them there.
      isShared: isBundle || (isSplit && !tid),
      targetUnzipPath,
      sourceRootPath: isSplit ? joinFolderPath(this.lecturePath, id) : targetUnzipPath,
      resourceSplitConfig: Boolean(layout.reSourceSplit),
    });
  }

  private entryOf(result: ReadyPackage, id: string): PackageFolder {
    const { extData, sourceRootPath, targetUnzipPath, resourceSplitConfig } = result;
    const { sourceType, sourceTypeName } = extData;
    const { reSourceSplit } = this.layoutOf(id);
    const hasQuestionFolders = sourceType === H5SOURCE && reSourceSplit;
    const ownPath = isSource(sourceType) ? sourceRootPath : targetUnzipPath;
    return {
      path: hasQuestionFolders ? this.h5RootOf(id) : ownPath,
      sourceTypeName,
      sourceType,
      resourceSplitConfig: sourceType === H5SOURCE ? Boolean(reSourceSplit) : resourceSplitConfig,
    };
  }

  private h5RootOf(id: string): string {
    return joinFolderPath(this.lecturePath, id, String(H5SOURCE));
  }

  private containerOf(type: number, paths: LessonPaths, id: string): ContainerPackage {
    const entry = paths[type]!;
    const resourceType = findSourceFromCode(type);
    const resourceFolder = resourceType === undefined ? undefined : paths[resourceType]?.path;
    const containerName = queryContainerNameByType(type);
    if (!isCocos(type)) {
      const siblingFolder = resourceType === undefined ? '' : joinFolderPath(dirname(entry.path));
      return { ...entry, resourcePath: resourceFolder || siblingFolder, containerName };
    }
    const { hdSourceCopy, reSourceSplit } = this.layoutOf(id);
    return {
      ...entry,
      resourcePath: resourceFolder || (reSourceSplit ? this.h5RootOf(id) : ''),
      containerName,
      ...(paths[HD] && { hdSourcePath: paths[HD].path }),
      hdSourceCopy: Boolean(hdSourceCopy),
      resourceSplitConfig: Boolean(reSourceSplit),
    };
  }
}

export const sourceManager = new SourceManager();
