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

/** A kind of courseware of a lesson, and the folder that holds it. */
export interface SourceTypePathEntry {
  path: string;
  sourceType: number;
  sourceTypeName: string;
  /** Resource packages lie in a folder for each question. */
  resourceSplitConfig?: boolean;
}

/** A package of a lesson that runs in a container of its own. */
export interface RuntimeContainerConf extends SourceTypePathEntry {
  containerName: string;
  resourcePath: string;
  /** Only for courseware of the game engine: where its asset bundles lie, and whether they were copied into it. */
  hdSourcePath?: string;
  hdSourceCopy?: boolean;
}

/** What the services of a class are told at its beginning: the room page's options, and what they mean. */
export interface LectureRoomConfig {
  lessonId?: number | string;
  liveRoomId?: number | string;
  courseConfig?: Record<string, { type?: number } | undefined>;
  /** By source type. */
  sourceConfig?: Record<string, SourceTypePathEntry>;
  containerConfig: RuntimeContainerConf[];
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
