/**
 * Courseware packages: the one definition of their source types, and the names and records in which downloads of them
 * are reported. Pages see these names and numbers.
 */
import { enumOf, type ValueOf } from './table';

export const sourceNameNoMap = {
  CODE: 1,
  H5SOURCE: 2,
  REPLAY: 3,
  MEDIA: 4,
  AI: 5,
  UI_CONFIG: 9,
  LBP_SIGNAL: 10,
  THEME_ROOM: 11,
  THEME_BEFORE: 12,
  THUMBNAIL: 13,
  THEME_ROOM_COIN: 14,
  THEME_BEFORE_COIN: 15,
  /** Missing from `sourceTypeConfig`: the name leads to the number, but not the number to the name. */
  THUMBNAIL_PLAYBACK: 16,
  THEME_AI_BANXUE: 17,
  QTE: 21,
  RUNTIME: 80,
  /** Game engine of the classroom. */
  COCOS: 81,
  /** Game engine of the AI classroom. */
  COCOSAI: 85,
  CONTAINER_H5: 101,
  CONTAINER_COCOS_RUNTIME: 102,
  CONTAINER_COCOS_WEBVIEW: 103,
  CONTAINER_DRAWING_BOARD: 104,
  CONTAINER_INTERACTIVE: 105,
  CONTAINER_SHULT_GRID: 106,
  CONTAINER_WALLPAPER: 107,
  CONTAINER_VRELL_PYTHON: 110,
  CONTAINER_VRELL_SCRATCH: 111,
  CONTAINER_NOBOOK: 112,
  CONTAINER_GGB: 113,
  /** Game engine of the exercises before class. */
  COCOSBEFORECLASS: 352,
  CONTAINER_COLLAGE: 500,
} as const;

export type SourceTypeName = keyof typeof sourceNameNoMap;

/** Type of an item whose own type is missing or no number. */
export const UNKNOWN_SOURCE_TYPE = 0;

/** Names by number. */
export const sourceTypeConfig: Readonly<Record<string, string>> = {
  [UNKNOWN_SOURCE_TYPE]: 'UNKNOWN_TYPE',
  ...Object.fromEntries(
    Object.entries(sourceNameNoMap)
      .filter(([name]) => name !== 'THUMBNAIL_PLAYBACK')
      .map(([name, type]) => [type, name]),
  ),
};

/** First and last type of each kind. A program and its resources lie at the same offset in their two ranges. */
export const sourceTypeRangeMap = {
  /** Bundles that the game engine loads. */
  HD: [20, 79],
  HD2: [152, 351],
  /** Frameworks; those of the second range count as programs too. */
  SP: [80, 90],
  SP2: [352, 399],
  CODE: [110, 129],
  SOURCE: [130, 150],
  VRELL_CODE: [400, 419],
  VRELL_SOURCE: [420, 439],
  COLLAGE_CODE: [500, 519],
  COLLAGE_SOURCE: [520, 539],
} as const satisfies Record<string, readonly [first: number, last: number]>;
export type SourceTypeRange = keyof typeof sourceTypeRangeMap;

export const sourceTypeRangeName = enumOf('HD', 'CODE', 'SOURCE', 'VRELL_CODE', 'VRELL_SOURCE');

const { COCOS, COCOSAI, RUNTIME, UI_CONFIG, AI } = sourceNameNoMap;
const { THEME_ROOM, THEME_BEFORE, THUMBNAIL, THEME_ROOM_COIN, THEME_BEFORE_COIN, THEME_AI_BANXUE } =
  sourceNameNoMap;

export const THEMESourceType: readonly number[] = [
  THEME_ROOM,
  THEME_BEFORE,
  THEME_ROOM_COIN,
  THEME_BEFORE_COIN,
  THEME_AI_BANXUE,
];
export const UIConfigSourceType: readonly number[] = [UI_CONFIG];
/** A lesson works without these, so their failed downloads are ignored. */
export const WhenErrorIgnoreSource: readonly number[] = [
  THEME_ROOM,
  THEME_BEFORE,
  THUMBNAIL,
  THEME_ROOM_COIN,
  THEME_BEFORE_COIN,
  THEME_AI_BANXUE,
];
/** Containers that stay for the whole class. The class begins once they have started. */
export const permanentContainerSourceType: readonly number[] = [COCOS, COCOSAI];
export const prioritySourceType: readonly number[] = [
  AI,
  ...THEMESourceType,
  UI_CONFIG,
  ...permanentContainerSourceType,
];

const NEVER_DOWNLOADED = [82, 83, 84, 86, 87, 88, 101, 102, 103, 104, 105, 107, 353, 354, 355];
/** Types that this client has no use for. */
export const PCIgnoreSourceType: readonly number[] = [RUNTIME, ...NEVER_DOWNLOADED, UNKNOWN_SOURCE_TYPE];
/** The exercises before class bring their own game engine. */
export const BeforeClassPCIgnoreSourceType: readonly number[] = [
  ...PCIgnoreSourceType,
  ...permanentContainerSourceType,
];

/** Number of lessons whose theme folders stay in the store. */
export const THEME_CACHE_CLEAR_MAX = 6;

export const DownloadErrorEnum = {
  DownloadError: '1001',
  UNZipError: '1002',
  DISKError: '1003',
  NetWorkError: '1004',
  ProgramError: '1005',
  UnzipDiskError: '1006',
  ResourceError: '1007',
} as const;
export type DownloadErrorCode = ValueOf<typeof DownloadErrorEnum>;

const UNSTABLE_NETWORK_TEXT = '下载失败，网络不稳定，尝试更换网络重试吧～';

/** Texts for the student. */
export const DownloadErrorMsgEnum = {
  DownloadError: UNSTABLE_NETWORK_TEXT,
  UNZipError: '解压失败，请重试～',
  DISKError: '下载失败，存储空间不足，释放空间后重试吧～',
  NetWorkError: UNSTABLE_NETWORK_TEXT,
  ProgramError: '下载失败，程序存在错误，请重试～',
  UnzipDiskError: '解压失败，存储空间不足，释放空间后重试吧～',
} as const;

export const lectureErrorTypeMsg: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    Object.entries(DownloadErrorMsgEnum).map(([name, text]) => [
      DownloadErrorEnum[name as keyof typeof DownloadErrorMsgEnum],
      text,
    ]),
  ),
  [DownloadErrorEnum.ResourceError]: UNSTABLE_NETWORK_TEXT,
};

/** Events of a courseware run. Runs send neither `startDownload` nor `unzipError`, but receivers know them. */
export const IFEDownloadEventType = enumOf(
  'startDownload',
  'download',
  'downloadError',
  'unzipError',
  'finish',
  'finishOne',
);
export type IFEDownloadEventType = ValueOf<typeof IFEDownloadEventType>;

export const IDownloadCallbackEvents = enumOf('onEnd', 'onError', 'onProgress', 'onEndSingle');
export type IDownloadCallbackEvents = ValueOf<typeof IDownloadCallbackEvents>;

/** Outcome of a package check. */
export const ICheckerStatus = { SUCCESS: 0, FAIL: 1, NOEQUAL: 2 } as const;
export type ICheckerStatus = ValueOf<typeof ICheckerStatus>;

/** How far a question's package is, as the classroom page sees it. */
export const ISignalResourceInterceptStatus = { ING: 1, PASS: 2, FAIL: 3, ABORT: 4, NOFOUND: 5 } as const;
export type ISignalResourceInterceptStatus = ValueOf<typeof ISignalResourceInterceptStatus>;

/** How the download of a lesson's courseware ahead of class has ended. */
export const IPreDownloadStatus = { SUCCESS: 0, FAIL: 1, STOP: 2 } as const;
export type IPreDownloadStatus = ValueOf<typeof IPreDownloadStatus>;

// --- the stages of a package: listed, placed, ready, and run by a container

/** A package as the service lists it. Fields that aren't named here travel along. */
export interface ListedPackage {
  sourceType: number;
  url?: string;
  cdnUrlList?: (string | { url: string })[] | null;
  /** MD5 of the zip, in lower-case hexadecimal digits. */
  digest?: string;
  /** Read in the place of a missing digest. */
  md5?: string;
  /** The question that the package belongs to. */
  tid?: number | string;
  /** Kilobytes. */
  resourceSize?: number;
  [more: string]: unknown;
}

/** A listed package that has its place on the disk; nothing of it needs to be there. */
export interface PlacedPackage {
  /** Addresses of the same zip, tried in this order. */
  url: string[];
  /** Folder of the zip. */
  targetPath: string;
  /** Named by its digest. */
  fileName: string;
  /** What the service says of it. */
  extData: ListedPackage & {
    sourceTypeName: string;
    /** True if the folder is this package's own. Otherwise it is unpacked over what other packages have put there. */
    unzipRemovePath: boolean;
    /** The lesson. */
    tag_id: string;
  };
  fullPath: string;
  /** Empty for a package that names no place of its own. */
  targetUnzipPath: string;
  tid?: number | string;
  /** The folder in which a program looks for its resources. */
  sourceRootPath: string;
  resourceSplitConfig: boolean;
  /** Kilobytes. */
  resourceSize?: number;
}

/** A placed package that lies unpacked in its folder. */
export interface ReadyPackage extends PlacedPackage {
  /** Bytes; both are 0 when the zip was there. */
  totalSize: number;
  downloadedSize: number;
  useCache: boolean;
}

/** Where pages find the ready packages of one source type. */
export interface PackageFolder {
  path: string;
  sourceType: number;
  sourceTypeName: string;
  /** Resource packages lie in a folder for each question. */
  resourceSplitConfig?: boolean;
}

/**
 * A ready program with its resources, as a container runs it. Its `path` becomes the container's `rootPath`, in which
 * `LentView` finds the page to open.
 */
export interface ContainerPackage extends PackageFolder {
  containerName: string;
  resourcePath: string;
  /** Only for courseware of the game engine: where its asset bundles lie, and whether they were copied into it. */
  hdSourcePath?: string;
  hdSourceCopy?: boolean;
}

// --- reports of a run

/** One package of a run, in its last report. */
export interface AllDoneItem {
  path: string;
  sourceType: number;
  tid?: number | string;
  status: ISignalResourceInterceptStatus;
  errMsg?: string;
  errType?: string;
}

/** What a courseware run tells; classroom pages get it as it is. */
export interface LectureDownloadEvent {
  event: IFEDownloadEventType;
  parameters: {
    event: IFEDownloadEventType;
    progress: number;
    errNo: number;
    errType: string;
    errMsg: string;
    /** Thousands of bytes a second. */
    networkspeed?: number;
    step?: number;
    allDoneList?: AllDoneItem[];
    sourceType?: number;
    uiPackagePath?: string;
    AIModelPath?: string;
  };
}
