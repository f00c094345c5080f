/** Which packages a lesson needs, and which of them first. */
import { messageOf } from '../../base/tools/failures';
import { querySourceTypeByAlias } from '../../courseware/source-rules';
import type { ListedPackage, PlacedPackage } from '../../vocabulary';
import type { CoursewareResource, CoursewareResourceSet, PackageAddress } from './courseware-record';

export interface LessonSourceLists {
  /** The lesson in one list, for lessons that aren't split. */
  sourceList: ListedPackage[];
  /** Programs; a split lesson needs all of them before it begins. */
  softwarePackageList: ListedPackage[];
  /** One package for each question. */
  resourcePackageList: ListedPackage[];
  /** The question that the class has come to. */
  lastSendTid?: number | string;
  resourceSplitConfig?: unknown;
  /** Percent of the questions' packages that are fetched before class. */
  downloadVolume?: number;
  curResourceId: string;
}

/** What pages and the class's data have in common. */
export type LessonData = Pick<CoursewareResourceSet, 'resource' | 'curResourceId'>;

/** Fails for data without a record for the current room. */
export function formatOriginResource({ resource, curResourceId }: LessonData): LessonSourceLists {
  const record = resource.find(({ resourceId }) => String(resourceId) === String(curResourceId));
  if (!record) throw new Error(`no courseware for the room ${curResourceId}`);
  const { softwarePackageList, resourcePackageList, lastSendTid, resourceSplitConfig, downloadVolume } =
    record;
  return {
    sourceList: record.sourceList?.length ? record.sourceList : listSeparatePackages(record),
    softwarePackageList: softwarePackageList ?? [],
    resourcePackageList: resourcePackageList ?? [],
    lastSendTid,
    resourceSplitConfig,
    downloadVolume,
    curResourceId: String(curResourceId),
  };
}

/** The packages of a lesson whose record has no `sourceList`, but names them one by one. */
function listSeparatePackages({ uiConfig, lbkSignal, lbkCourseware }: CoursewareResource): ListedPackage[] {
  const items: ListedPackage[] = [];
  const add = (alias: string, address: PackageAddress) => {
    const { url = '', md5 = '', cdnUrlList = [], resourceSize = 0 } = address;
    items.push({ digest: md5, url, cdnUrlList, sourceType: querySourceTypeByAlias(alias)!, resourceSize });
  };
  try {
    const ui = uiConfig?.data;
    if (ui?.url || ui?.cdnUrlList?.length) add('UI_CONFIG', ui);
    if (lbkSignal?.url) add('LBP_SIGNAL', lbkSignal);
    const listedTypes = items.map(({ sourceType }) => sourceType);
    for (const { upgrade, h5AppVersion, appType, pkgName, ...item } of lbkCourseware ?? []) {
      if (!listedTypes.includes(item.sourceType)) items.push(item as ListedPackage);
    }
  } catch (error) {
    console.log('formatOldVersion catch error:', messageOf(error));
  }
  return items;
}

/**
 * Chooses the questions' packages that are fetched before class: `percent` of all, starting with the question
 * `tid` that the class has come to. Later ones are fetched in idle moments, earlier ones only when a signal needs them.
 * If none is chosen, all are fetched in idle moments.
 */
export function dataSplitByTid(
  items: readonly PlacedPackage[],
  tid: number | string = 0,
  percent = 0,
): { mainList: PlacedPackage[]; idleList: PlacedPackage[] } {
  if (percent >= 100) return { mainList: [...items], idleList: [] };
  const count = Math.round((items.length * percent) / 100);
  if (!(count > 0)) return { mainList: [], idleList: [...items] };
  const start = Math.max(
    0,
    items.findIndex(item => String(item.tid) === String(tid)),
  );
  return { mainList: items.slice(start, start + count), idleList: items.slice(start + count) };
}
