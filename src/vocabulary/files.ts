import { enumOf, type ValueOf } from './table';

/** The user's folder settings. */
export const FILE_DIR = enumOf('screenShot', 'cacheVideo', 'desktop', 'documents', 'vrellDocument');
export type FILE_DIR = ValueOf<typeof FILE_DIR>;

/** Methods of the first-generation file manager. */
export const FILE_METHOD = enumOf(
  'setDir',
  'getDir',
  'openDir',
  'createDir',
  'readFile',
  'writeFile',
  'deleteFile',
  'exists',
  'listDir',
  'getPcPathConfig',
  'checkDiskSpace',
  'getLectureTotalCache',
  'removeLecture',
);
export type FILE_METHOD = ValueOf<typeof FILE_METHOD>;

export const IMG_TYPE = enumOf('PNG', 'JPEG', 'JPG');
export type IMG_TYPE = ValueOf<typeof IMG_TYPE>;

/** Folders below the client's local data folder; a "/" at the end stays at the end of the path. */
export const LOCAL_PATH_ENUM = {
  log: 'log/',
  uploadlog: 'uploadlog/',
  temp: 'Temp/',
  cache: 'cache',
  codeCache: 'Code Cache',
  config: 'config',
  httpdns: 'httpdns',
  global: 'GlobalLog',
  lcslog: 'lcslog',
  offlineFilePath: 'offlineFiles',
  sanLiveOfflineFilePath: 'CacheFiles',
  videoBuffer: 'videoBuffer',
  cosVideoBuffer: 'cosVideoBuffer',
} as const;

/** Folders below Temp. */
export const TEMP_SUB_PATH_ENUM = {
  Theme: 'Theme',
  UIConfig: 'uiconfig',
  AImodel: 'AIModeResource',
  DOWNLOAD: 'download',
  LECTURE: 'lecture',
} as const;

export const AIMODEL_SUB_PATH_ENUM = { Content: 'content', Temp: 'temp' } as const;

/** Folders of one downloaded lesson. */
export const OfflineFile_SUB_PATH_ENUM = { VIDEO: 'video', NOTES: 'notes', NORMAL: 'normal' } as const;

export const LOCAL_FE_STATIC_ENUM = { COMMON_RESOURCE: 'common_resource' } as const;
