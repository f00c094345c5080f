import type { ContainerPackage, PackageFolder } from './courseware';
import { named, type ValueOf } from './table';

/** Notices between a running class and its room page. */
export const IpcLectureUpdateChannel = {
  MAINTORENDER: 'MainUpdate2RoomRender',
  RENDERTOMAIN: 'RoomRenderUpdate2Main',
} as const;

export const ILectureUpdateEventName = named(
  /** Where the download of a question's package stands, while it holds back a signal. */
  'SIGNAL_RESOURCE_INTERCEPT',
  /** Which of the containers that stay for the whole class have started. */
  'INIT_CONTAINER_SETUP',
  'CONTAINER_TIMEOUT',
  /** The only one that the room page sends: try that download again. */
  'RETRY_TID_RESOURCE_INTERCEPT',
);
export type ILectureUpdateEventName = ValueOf<typeof ILectureUpdateEventName>;

export interface LectureUpdateMessage {
  event: ILectureUpdateEventName;
  data: unknown;
}

/** What the services of a class are told at its beginning: the room page's options, and what they mean. */
export interface LectureRoomConfig {
  lessonId?: number | string;
  liveRoomId?: number | string;
  courseConfig?: Record<string, { type?: number } | undefined>;
  /** By source type. */
  sourceConfig?: Record<string, PackageFolder>;
  containerConfig: ContainerPackage[];
  isAI: boolean;
  isLIVE: boolean | number;
  /** A recorded lesson with signals of its own. */
  isLBP: boolean | number;
  isREPLAY: boolean | number;
  isPlayBack: number;
  enableSocketChannel6: boolean;
  enableLocalSignalPlayer: boolean;
  /** The first of these that is there says whether video is drawn natively below the views. */
  enableBVShowHide?: unknown;
  openD3D?: unknown;
  d3dType?: unknown;
  [more: string]: unknown;
}
