import { join } from 'node:path';
import { numberOf } from '../base/class-data/source-types';
import { APP_USER_LOCAL_DOWNLOAD_PATH, APP_USER_LOCAL_LECTURE_PATH } from '../config';
import { type ListedPackage, type PlacedPackage, UNKNOWN_SOURCE_TYPE } from '../vocabulary';
import { querySourceRangeNameByType } from './source-rules';

/** Where a package goes, which depends on its lesson. */
export interface PackagePlace
  extends Pick<PlacedPackage, 'targetUnzipPath' | 'sourceRootPath' | 'resourceSplitConfig'> {
  lessonId: string;
  /** Others are unpacked into the same folder. */
  isShared: boolean;
}

/**
 * The zips that were asked for since the last class, and the folders of their lessons. They are never deleted to make
 * room, because the open class may need them.
 */
export const pathsInUse = new Set<string>();

export const digestOf = ({ digest, md5 }: ListedPackage): string => digest || md5 || '';

/** Where the zip can be downloaded. */
export const addressesOf = ({ url, cdnUrlList }: ListedPackage): string[] =>
  cdnUrlList?.length
    ? cdnUrlList.map(entry => (typeof entry === 'string' ? entry : entry.url))
    : [url as string];

/** Kilobytes of all zips. One without a size adds nothing; some services write sizes as text. */
export const kilobytesOf = (items: readonly Pick<PlacedPackage, 'resourceSize'>[]): number =>
  items.reduce((sum, { resourceSize }) => sum + (Number(resourceSize) || 0), 0);

/** Gives a listed package its place. Each source type has a folder for its zips, which are named by their digests. */
export function placePackage(
  item: ListedPackage,
  { lessonId, isShared, ...place }: PackagePlace,
): PlacedPackage {
  const sourceType = numberOf(item.sourceType) || UNKNOWN_SOURCE_TYPE;
  const targetPath = join(APP_USER_LOCAL_DOWNLOAD_PATH, String(sourceType));
  const fileName = `${digestOf(item)}.zip`;
  const fullPath = join(targetPath, fileName);
  pathsInUse.add(fullPath).add(join(APP_USER_LOCAL_LECTURE_PATH, lessonId));
  return {
    ...place,
    url: addressesOf(item),
    targetPath,
    fileName,
    extData: {
      ...item,
      sourceType,
      sourceTypeName: querySourceRangeNameByType(sourceType),
      unzipRemovePath: !isShared,
      tag_id: lessonId,
    },
    fullPath,
    tid: item.tid,
    resourceSize: item.resourceSize,
  };
}
