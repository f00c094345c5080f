/** The differences between a live class and an AI class when their courseware is downloaded ahead. */
import { commonData } from '../../base/class-data/common-data';
import { LCS_WEBSOCKET } from '../../base/class-data/common-store';
import type { Fields } from '../../base/tools/urls';
import { apis, runtimeConfig } from '../../config';
import {
  IAPMToolPointName,
  type LectureDownloadEvent,
  type ListedPackage,
  OSKAL_KEY,
} from '../../vocabulary';
import { classCourseware } from '../courseware/class-courseware';
import { courseWareData } from '../courseware/courseware-record';
import type { RoomOptions, RoomUrlArguments } from '../rooms/room-request';

type DownloadListener = (message: LectureDownloadEvent) => void;

/** What the service knows of a lesson before it begins. */
export interface ClassPreData {
  errNo: number | string;
  // biome-ignore lint/suspicious/noExplicitAny: its form isn't guaranteed, and its readers handle a failure
  data?: any;
}

export interface RoomKind<Courseware = unknown> {
  /** Names in log lines: `label` for downloads ahead of the page's request, `requestLabel` for the request itself. */
  label: string;
  requestLabel: string;
  grayKey: string;
  point: string;
  dataUrl: string;
  queryOf(options: RoomOptions, urlArguments: RoomUrlArguments): Fields;
  accepts(answer: ClassPreData): boolean;
  coursewareOf(data: ClassPreData['data']): Courseware;
  sourcesOf(courseware: Courseware): ListedPackage[];
  /** `isAhead` when the room's page has not asked yet. */
  download(courseware: Courseware, listener: DownloadListener, isAhead: boolean): void;
}

/** Records travel in the query as JSON. */
const toJson = (value: unknown): string | undefined => JSON.stringify(value);

/** The address of the room's page without the "#/" of its router. */
const routeOf = ({ enter = '' }: RoomOptions) => enter.replace('#/', '');

export const mixRoomKind: RoomKind<Parameters<typeof classCourseware._getMIXSourceTypeList>[0]> = {
  label: '进教室',
  requestLabel: '进教室Action',
  grayKey: OSKAL_KEY.NEW_GOCLASSROOM_FLOW_V2,
  point: IAPMToolPointName.NEW_GOCLASSROOM_FLOW_V2,
  dataUrl: apis.GOCLASS_PRE,
  queryOf(options, { lessonId, courseId, liveStage, isPlayback }) {
    const connection = commonData.getScSData();
    return {
      lessonId,
      courseId,
      liveStage: liveStage ?? 0,
      protoVersion: connection?.protoVersion,
      product: connection?.product,
      extra: toJson(connection?.extra),
      lcsversion: connection?.lcsVersion,
      approuter: routeOf(options),
      ...(isPlayback && { isPlayback }),
      appId: runtimeConfig.appId,
      pathMode: commonData.getPathMode() ?? '',
      commonData: toJson(commonData.getStuExtData() ?? {}),
      pathInfo: commonData.getPathInfo() ?? '',
      policy: toJson(commonData.getPolicy() ?? ''),
    };
  },
  accepts: ({ errNo }) => Number(errNo) === 0,
  coursewareOf: ({ init, preloading }) =>
    new courseWareData().coursewareDataFormat(init.roomInfo.liveRoomId, preloading),
  sourcesOf: courseware => classCourseware._getMIXSourceTypeList(courseware),
  download: (courseware, listener, isAhead) =>
    classCourseware.runMIXRoomLectureDownload(courseware, listener, isAhead),
};

export const aiRoomKind: RoomKind<Parameters<typeof classCourseware._getAISourceTypeList>[0]> = {
  label: 'ai',
  requestLabel: 'ai进教室Action',
  grayKey: OSKAL_KEY.NEW_GOCLASSROOM_FLOW_AI,
  point: IAPMToolPointName.NEW_GOCLASSROOM_FLOW_AI,
  dataUrl: apis.GOAICLASS_PRE,
  queryOf: (options, { lessonId, courseId, liveRoomId }) => ({
    lessonId: Number(lessonId),
    courseId: Number(courseId),
    liveRoomId,
    protoVersion: LCS_WEBSOCKET.protoVersion,
    product: LCS_WEBSOCKET.product,
    lcsversion: LCS_WEBSOCKET.lcsVersion,
    approuter: routeOf(options),
  }),
  accepts: ({ errNo }) => errNo === 0,
  coursewareOf: ({ sourceList, roomInfo }) => ({ ...sourceList, curResourceId: roomInfo.liveRoomId }),
  sourcesOf: courseware => classCourseware._getAISourceTypeList(courseware),
  download: (courseware, listener) => classCourseware.runAIRoomLectureDownload(courseware, listener),
};
