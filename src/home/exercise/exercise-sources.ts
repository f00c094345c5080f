/** Packages of the exercise book: where they go, and how they get there. */
import { join, sep } from 'node:path';
import { numberOf } from '../../base/class-data/source-types';
import { isPlainName } from '../../base/files/plain-names';
import { removeFolderLater } from '../../base/files/whole-folders';
import { BeforeClassLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { APP_USER_LOCAL_LECTURE_PATH, runtimeConfig } from '../../config';
import { digestOf, placePackage } from '../../courseware/package-places';
import { PackageRun, type PackageRunConfig } from '../../courseware/package-run';
import { isCocosH5SOURCE, isHD, isSource } from '../../courseware/source-rules';
import {
  BeforeClassPCIgnoreSourceType,
  IFEDownloadEventType,
  type ListedPackage,
  type PlacedPackage,
} from '../../vocabulary';

export interface SharedFolders {
  /** All HD packages are laid over each other here. */
  hdSourcePath: string;
  /** Each question has a folder here, named by its `tid`. */
  h5ResourcePath: string;
}

const LESSON_ID = 'beforeclass';
const DEFAULT_CONFIG: PackageRunConfig = {
  timeout: 300_000,
  whenErrorStop: false,
  ignoreMD5Check: false,
  ignoreZip: false,
  parallel: 2,
  markPoint: false,
  curResourceId: LESSON_ID,
};

export class BeforeClassSourceManager {
  _formatSourceData(
    items: readonly ListedPackage[] | undefined,
    bookFolder: string,
    folders: SharedFolders,
  ): PlacedPackage[] {
    return (items ?? [])
      .filter(({ sourceType }) => !BeforeClassPCIgnoreSourceType.includes(numberOf(sourceType)))
      .map(item => formatItem(item, join(APP_USER_LOCAL_LECTURE_PATH, bookFolder), folders));
  }

  /** Returns whether all packages have arrived. After a failure the others are still downloaded, for the next time. */
  commonDownload(list: readonly PlacedPackage[]): Promise<boolean> {
    const config = { ...DEFAULT_CONFIG, ...(runtimeConfig.lectureDownload as PackageRunConfig | undefined) };
    return new Promise(resolve => {
      const run = new PackageRun();
      run
        .start(list, config, ({ event, parameters }) => {
          if (event === IFEDownloadEventType.finish) resolve(true);
          if (event !== IFEDownloadEventType.downloadError) return;
          BeforeClassLog.error('commonDownload error: ', parameters.errMsg);
          resolve(false);
        })
        .catch(error => {
          BeforeClassLog.error('commonDownload error: ', messageOf(error));
          resolve(false);
        });
    });
  }

  async clearLecturePathCache(path: string): Promise<void> {
    BeforeClassLog.debug('clearLecturePathCache', path);
    await removeFolderLater(path).catch(error =>
      BeforeClassLog.error('clearLecturePathCache', path, messageOf(error)),
    );
  }
}

export const beforeClassSourceManager = new BeforeClassSourceManager();

function formatItem(item: ListedPackage, bookPath: string, folders: SharedFolders): PlacedPackage {
  const targetUnzipPath = unzipPathOf(item, bookPath, folders);
  return placePackage(
    // Without sizes all packages count the same in the progress.
    { ...item, resourceSize: 0 },
    {
      lessonId: LESSON_ID,
      isShared: isHD(item.sourceType),
      targetUnzipPath,
      sourceRootPath: isSource(item.sourceType) ? bookPath + sep : targetUnzipPath,
      resourceSplitConfig: true,
    },
  );
}

/** Empty for a package whose name would lead out of the folder: it fails before it is fetched. */
function unzipPathOf(
  item: ListedPackage,
  bookPath: string,
  { hdSourcePath, h5ResourcePath }: SharedFolders,
): string {
  const { sourceType } = item;
  const digest = digestOf(item);
  const isQuestion = isCocosH5SOURCE(sourceType);
  if (!isPlainName(digest) || (isQuestion && !isPlainName(String(item.tid ?? '')))) return '';
  if (isHD(sourceType)) return hdSourcePath;
  return isQuestion
    ? join(h5ResourcePath, String(item.tid))
    : join(bookPath, `${numberOf(sourceType)}_${digest}`);
}
