import type { ContainerPackage, PackageFolder } from './courseware';
import { enumOf, type ValueOf } from './table';

/** Notices between a running class and its room page. */
export const IpcLectureUpdateChannel = {
  MAINTORENDER: 'MainUpdate2RoomRender',
  RENDERTOMAIN: 'RoomRenderUpdate2Main',
} as const;

export const ILectureUpdateEventName = enumOf(
  /** Status of the download of a question's package, while a signal waits for that package. */
  'SIGNAL_RESOURCE_INTERCEPT',
  /** Which of the containers that stay for the whole class have started. */
  'INIT_CONTAINER_SETUP',
  'CONTAINER_TIMEOUT',
  /** Asks to retry the download of a question's package. The only event that the room page sends. */
  'RETRY_TID_RESOURCE_INTERCEPT',
);
export type ILectureUpdateEventName = ValueOf<typeof ILectureUpdateEventName>;

export interface LectureUpdateMessage {
  event: ILectureUpdateEventName;
  data: unknown;
}

/** What the services of a class are given at its beginning: the room page's options, and values derived from them. */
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
