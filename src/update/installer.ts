import { join } from 'node:path';
import { AppUpgradeLog } from '../base/log/logger';
import { isMac } from '../base/tools/environment';
import { APP_DATA_PATH, runtimeConfig } from '../config';
import { createInstallerOptions } from '../downloads/installer-place';
import { type DownloadCallbacks, taskDownloadManager } from '../downloads/task-downloads';
import { rm } from '../shell/tools/held-files';
import { DownLoadFileName } from '../vocabulary';

const FOLDER = join(APP_DATA_PATH, runtimeConfig.appName);
const FILE_NAME = isMac ? DownLoadFileName.MAC : DownLoadFileName.WIN;

const { singleDownloader } = taskDownloadManager;

/** Downloads the installer of a newer version. */
export const installerFile = {
  path: join(FOLDER, FILE_NAME),

  /** The callbacks report how the download goes. Does nothing while the same installer is being downloaded. */
  async fetch(url: string, callbacks: DownloadCallbacks): Promise<void> {
    if (singleDownloader.checkTaskStatus(url).state === 'downloading') return;
    await rm(this.path, { force: true }).catch(error =>
      AppUpgradeLog.info('[版本更新]：没有目录不需要移除', error),
    );
    const options = { ...createInstallerOptions(), fileName: FILE_NAME, override: true };
    await singleDownloader.startDownload({ url, dest: FOLDER, options, callbacks });
  },

  stop(url: string): void {
    singleDownloader.stopDownload(url);
  },
};
