import { enumOf, type ValueOf } from './table';

/** What a check for updates is told: the lifecycle event that asks for it, and the user or the lesson. */
export interface UpdateEvent {
  trigger: string;
  uid?: string | number;
  lessonId?: string | number;
  courseId?: string | number;
}

/** 1: an update is offered, or its window is open. */
export interface UpdateAnswer {
  IS_UPDATE: 0 | 1;
  data?: unknown;
}

/** File name of a downloaded installer. */
export const DownLoadFileName = { WIN: 'Update1.exe', MAC: 'lastapp.dmg' } as const;

/** What the lifecycle event `APP_UPDATE` tells. */
export const IUpdateStatus = {
  OPEN: 'openUpgradeWindow',
  DOWNLOADING: 'downloading',
  IGNORE: 'ignore',
} as const;
export type IUpdateStatus = ValueOf<typeof IUpdateStatus>;

export const IUpdateDownloadPkgStatus = enumOf('ERROR', 'PROGRESS', 'SUCCESS');
export type IUpdateDownloadPkgStatus = ValueOf<typeof IUpdateDownloadPkgStatus>;

/** One-way channels between the update page and the main process. */
export const IUpdateViewChannel = enumOf(
  // from the page
  'UPDATE_EXIT_APP',
  'UPDATE_SHOW_MAIN',
  'UPDATE_DOWNING',
  'MANUAL_DOWNLOAD',
  'UPDATE_PAGE_FINISH',
  // to the page
  'UPDATE_DATA',
  'UPDATE_PERCENT',
  'UPDATE_COMPLETED',
  'UPDATE_ERROR',
);
export type IUpdateViewChannel = ValueOf<typeof IUpdateViewChannel>;
