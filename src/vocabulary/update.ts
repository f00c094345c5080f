import { named, type ValueOf } from './table';

/** File name of a downloaded installer. */
export const DownLoadFileName = { WIN: 'Update1.exe', MAC: 'lastapp.dmg' } as const;

/** What the lifecycle event `APP_UPDATE` tells. */
export const IUpdateStatus = {
  OPEN: 'openUpgradeWindow',
  DOWNLOADING: 'downloading',
  IGNORE: 'ignore',
} as const;
export type IUpdateStatus = ValueOf<typeof IUpdateStatus>;

export const IUpdateDownloadPkgStatus = named('ERROR', 'PROGRESS', 'SUCCESS');
export type IUpdateDownloadPkgStatus = ValueOf<typeof IUpdateDownloadPkgStatus>;

/** One-way channels between the update page and the main process. */
export const IUpdateViewChannel = named(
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
