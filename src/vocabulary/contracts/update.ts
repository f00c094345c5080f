/** Between the update window's page and the main process. */
import { IUpdateViewChannel } from '../update';
import { channelsFor } from './channel';

const { message } = channelsFor('managing');

/** The newer page gives a list with one JSON text, the older one the record itself. */
type PageNotice = (argument?: unknown) => void;

export const updatePageMessages = {
  [IUpdateViewChannel.UPDATE_PAGE_FINISH]: message<PageNotice>(),
  [IUpdateViewChannel.UPDATE_DOWNING]: message<PageNotice>(),
  [IUpdateViewChannel.UPDATE_SHOW_MAIN]: message<PageNotice>(),
  [IUpdateViewChannel.UPDATE_EXIT_APP]: message<PageNotice>(),
  [IUpdateViewChannel.MANUAL_DOWNLOAD]: message<PageNotice>(),
};

/** What the service says of the installer that it offers. */
export interface UpdateInfo {
  taskId?: string | number;
  url?: string;
  /** 1 when it can't be skipped. */
  forceUpdate?: number | string;
  /** The version code. */
  vc?: string | number;
  /** Release notes, with "-#" between them. */
  content?: string;
}
export interface UpdateResponse {
  match?: number | string;
  updateInfo?: UpdateInfo;
  [other: string]: unknown;
}

/** Why an update has not come about. */
export type UpdateFailure = 'address' | 'download' | 'diskFull' | 'installer';

export interface UpdatePushes {
  /** The service's answer, and whether the browser is to fetch the installer. */
  UPDATE_DATA(data: UpdateResponse & { manualDownload?: boolean }): void;
  UPDATE_PERCENT(percent: number): void;
  UPDATE_ERROR(failure: UpdateFailure): void;
  UPDATE_COMPLETED(): void;
  'update:currentAppName'(name: string): void;
}
