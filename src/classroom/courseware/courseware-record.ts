/** The courseware part of a class's data, as the service sends it, made into the record that downloads and pages take. */
import type { ListedPackage } from '../../vocabulary';
import * as IPreloading from '../../vocabulary/preloading-codes';

/** Members that pages get exactly as the service has sent them. */
interface UnchangedMembers {
  totalResourceSize?: number;
  resourceSplitConfig?: unknown;
  resourcePackageList?: ListedPackage[];
  softwarePackageList?: ListedPackage[];
  downloadVolume?: number;
  lastSendTid?: number | string;
}

export interface PreloadingCourse extends UnchangedMembers {
  /** The first is the room that this entry is for. */
  liveRoomIdList: (number | string)[];
  /** 1: the courseware comes as a list of packages for the game engine. */
  groupV2PKGray?: number;
  sourceList: ListedPackage[];
  /** 1: the courseware is opened from the network. */
  coursewareDisasterFlag?: number;
  coursewareUrl?: string;
  coursewareOnlineUrl?: string;
  onlineHdResourcePath?: string;
  /** Set when the lecture comes as several zips. */
  lectureSwitch?: unknown;
  lectureZips?: { url: string; md5: string; filename: string; resourceSize?: number }[];
  /** The digest of the main one among `lectureZips`. */
  lectureZipMd5?: string;
  cocosSourceList?: ListedPackage[];
}

export interface Preloading {
  courseWare: PreloadingCourse[];
  coursewareCdnUrlListSwitch?: number;
}

export interface PackageAddress {
  url?: string;
  md5?: string;
  cdnUrlList?: ListedPackage['cdnUrlList'];
  resourceSize?: number;
}

/** One room's courseware. */
export interface CoursewareResource extends UnchangedMembers {
  resourceId: number | string;
  courseware?: unknown;
  cocosResource?: unknown;
  lbkCourseware?: ListedPackage[];
  uiConfig?: { data?: PackageAddress & { percentage?: number } };
  lbkSignal?: { url: string; md5: string; resourceSize?: number };
  /** Only pages send it. */
  sourceList?: ListedPackage[];
}

export interface CoursewareResourceSet {
  dataComplated: boolean;
  /** The room that the student enters. */
  curResourceId: number | string;
  resource: CoursewareResource[];
  userData: string;
  coursewareCdnUrlListSwitch: boolean;
}

const ON = 1;

/** The record's size, to be spread into a new record. Adds no member if the old record has none. */
const pickSize = <Key extends string>(record: Partial<Record<Key, number>>, key: Key) =>
  key in record ? ({ [key]: record[key] } as Partial<Record<Key, number>>) : {};

const findByType = (items: readonly ListedPackage[], type: number) =>
  items.find(({ sourceType }) => sourceType === type);

const addressOf = (item: ListedPackage): PackageAddress => ({
  url: item.url,
  md5: item.digest,
  cdnUrlList: item.cdnUrlList || [],
  ...pickSize(item, 'resourceSize'),
});

/** Formats the data of one class. Each call needs a new object: a second call would add to the first result. */
export class courseWareData {
  private readonly result: CoursewareResourceSet = {
    dataComplated: false,
    curResourceId: 0,
    resource: [],
    userData: '',
    coursewareCdnUrlListSwitch: false,
  };

  /** Never fails: an entry that can't be read ends the list. */
  coursewareDataFormat(curLiveRoomId: number | string, preloading: Preloading): CoursewareResourceSet {
    this.result.curResourceId = curLiveRoomId;
    try {
      for (const course of preloading.courseWare) this.result.resource.push(this.resourceOf(course));
      this.result.coursewareCdnUrlListSwitch = preloading.coursewareCdnUrlListSwitch === ON;
    } catch (error) {
      console.error('[格式化课件数据]: 出错了', error);
    }
    this.result.dataComplated = true;
    return this.result;
  }

  private resourceOf(course: PreloadingCourse): CoursewareResource {
    const { sourceList, groupV2PKGray, liveRoomIdList } = course;
    const packages =
      groupV2PKGray === IPreloading.CocosListEffective.Open
        ? { cocosResource: formatCoCosResource(course) }
        : { lbkCourseware: sourceList, uiConfig: formatUiConfig(sourceList) };
    return {
      resourceId: liveRoomIdList[0] || this.result.curResourceId,
      courseware: formatCourseWare(course),
      ...packages,
      lbkSignal: getSignalUrl(sourceList),
      ...pickSize(course, 'totalResourceSize'),
      ...getResourceSplit(course),
    };
  }
}

const formatCourseWare = (course: PreloadingCourse) => ({
  online: course.coursewareDisasterFlag === IPreloading.coursewareDisasterFlag.on,
  onlineUrl: course.coursewareUrl,
  app: formatCourseWareApp(course),
  data: formatCourseWareData(course),
});

function formatCourseWareApp({ sourceList, coursewareOnlineUrl, onlineHdResourcePath }: PreloadingCourse) {
  const program = findByType(sourceList, IPreloading.sourceType.program);
  if (!program) return {};
  const isForEngine = program.appType === IPreloading.appType.neirong;
  return {
    onlineUrl: isForEngine ? onlineHdResourcePath : coursewareOnlineUrl,
    ...addressOf(program),
    version: String(program.h5AppVersion),
    type: isForEngine ? 'cocos' : 'h5',
    percentage: 10,
  };
}

function formatCourseWareData({ sourceList, coursewareUrl, ...course }: PreloadingCourse) {
  const lecture = findByType(sourceList, IPreloading.sourceType.lecture);
  if (!lecture) return undefined;
  const record = { onlineUrl: coursewareUrl, percentage: 50, ...addressOf(lecture) };
  if (!course.lectureSwitch) return record;
  const zips = course.lectureZips!;
  const mainZip = zips.findLast(({ md5 }) => md5 === course.lectureZipMd5)!;
  return { ...record, url: mainZip.url, md5: mainZip.md5, fragment: formatFragment(zips) };
}

const formatFragment = (zips: NonNullable<PreloadingCourse['lectureZips']>) => ({
  fragmentZips: zips.map(zip => ({
    url: zip.url,
    md5: zip.md5,
    name: zip.filename,
    ...pickSize(zip, 'resourceSize'),
  })),
});

const formatCoCosResource = ({ cocosSourceList }: PreloadingCourse) => ({
  cocosResourceList: (cocosSourceList ?? []).map(item => ({
    ...addressOf(item),
    packageType: item.packageType,
    subPackagePath: item.subPackagePath,
  })),
});

function formatUiConfig(sourceList: readonly ListedPackage[]): CoursewareResource['uiConfig'] {
  const item = findByType(sourceList, IPreloading.sourceType.UiConfig);
  if (!item?.url) return { data: { percentage: 0, url: '', md5: '', cdnUrlList: [] } };
  return { data: { percentage: 20, ...addressOf(item) } };
}

function getSignalUrl(sourceList: readonly ListedPackage[]): { url: string; md5: string } {
  const { url = '', digest = '' } = findByType(sourceList, IPreloading.sourceType.lbpSignal) ?? {};
  return { url, md5: digest };
}

function getResourceSplit(course: PreloadingCourse): Partial<CoursewareResource> {
  if (!('resourceSplitConfig' in course)) return {};
  const { resourceSplitConfig, resourcePackageList, softwarePackageList, downloadVolume, lastSendTid } =
    course;
  if (!resourceSplitConfig) return { resourceSplitConfig };
  return {
    resourceSplitConfig,
    resourcePackageList: resourcePackageList || [],
    softwarePackageList: softwarePackageList || [],
    downloadVolume,
    lastSendTid,
  };
}
