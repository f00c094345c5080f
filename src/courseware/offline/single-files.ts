/** Files that a student saves beside the queue of lessons, and that are recorded nowhere: plain ones, and a lesson's notes. */

import { basename, dirname } from 'node:path';
import { fileKind } from '../../base/files/file-system';
import { asPlainName } from '../../base/files/plain-names';
import { OfflineLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { Downloader, type FileDownloadOptions } from '../../downloads/downloader';
import { createInstallerOptions, installerByPage, readInstallerPath } from '../../downloads/installer-place';
import type { TransferEnd, TransferStats } from '../../downloads/transfer-records';
import { desktop } from '../../shell';
import { ILectureDownloadCodeNo, type OfflineLectureRequest } from '../../vocabulary';
import { offlinePaths } from './offline-paths';
import type { PageNews } from './page-news';

/** After this time without data a download fails. */
const SILENCE_LIMIT_MS = 200_000;

interface FileListener {
  onProgress(stats: TransferStats): void;
  onEnd(file: TransferEnd): void;
  onError(): void;
}
interface PlacedDownload extends FileDownloadOptions {
  folder: string;
}
export interface NotesRequest {
  url: string;
  /** The file's name in the student's folder. */
  name: string;
  _nid?: string;
}

export class SingleFiles {
  /** Plain files that are being saved, with the ids that their pages have given them. */
  private readonly downloads = new Map<Downloader, string>();
  /** Notes that are being saved, of one lesson at a time. */
  private notesDownload: Downloader | undefined;
  /** The dialog for the notes' folder is open, or about to open. */
  private isChoosing = false;

  constructor(private readonly pageNews: PageNews) {}

  save({ id, url, path }: OfflineLectureRequest): void {
    const download = saveFile(
      { url, ...choosePlace(url, path) },
      {
        // Pages expect this speed in kilobytes a second, but the speed of notes in bytes.
        onProgress: stats =>
          this.pageNews.reportProgress({ id, ...stats, speed: Math.round(stats.speed / 1024) }),
        onEnd: ({ filePath, totalSize }) => {
          this.downloads.delete(download);
          this.pageNews.reportEnd({ id, path: filePath, total: totalSize, current: totalSize });
        },
        onError: () => {
          this.downloads.delete(download);
          this.pageNews.reportEnd({ id, code: ILectureDownloadCodeNo.Failed });
        },
      },
    );
    this.downloads.set(download, String(id));
    download.on('stop', () => this.downloads.delete(download));
  }

  /** Stops the plain files with this id. */
  stopSaving(id: string): void {
    for (const [download, fileId] of this.downloads) {
      if (fileId === String(id)) download.stop();
    }
  }

  /** Saves a lesson's notes in a folder that the student picks. */
  async saveNotes({ url, name, _nid }: NotesRequest): Promise<void> {
    // The student has clicked again before the dialog appeared.
    if (this.isChoosing) return;
    if (this.notesDownload) return showError('当前正在下载课件中，请稍后再试');
    const canChoose = desktop.has('open-dialog');
    this.isChoosing = canChoose;
    const folder = canChoose
      ? await chooseFolder().finally(() => {
          this.isChoosing = false;
        })
      : offlinePaths.getOfflineNotesPath();
    if (!folder) return showError('未找到存储文件夹，请重新选择尝试下载！');
    this.notesDownload = saveFile(
      { url, folder, fileName: name && asPlainName(name) },
      {
        onProgress: stats => this.pageNews.reportProgress({ _nid, ...stats }),
        onEnd: file => {
          this.notesDownload = undefined;
          this.pageNews.reportEnd({ _nid, ...file });
          // The student didn't choose the folder, so this shows where the notes are.
          if (!canChoose) desktop.showItemInFolder(file.filePath);
        },
        onError: () => {
          this.notesDownload = undefined;
          void showError('下载异常，请稍后尝试！');
        },
      },
    );
  }

  stop(): void {
    for (const download of this.downloads.keys()) download.stop();
    this.notesDownload?.stop();
    this.notesDownload = undefined;
  }
}

/** Starts a download, and returns it so that it can be stopped. */
function saveFile(
  { url, folder, ...options }: PlacedDownload & { url: string },
  listener: FileListener,
): Downloader {
  const download = new Downloader(url, folder, {
    override: true,
    timeout: SILENCE_LIMIT_MS,
    progressThrottle: 1000,
    ...options,
  });
  download.on('progress', stats => listener.onProgress(stats));
  download.start().then(
    file => file && listener.onEnd(file),
    error => {
      OfflineLog.error('download error ', url, messageOf(error));
      listener.onError();
    },
  );
  return download;
}

/**
 * Where a file goes. A page names a folder; a file's path counts only if the client has given it out for an installer.
 */
function choosePlace(url: string, path = ''): PlacedDownload {
  if (path && path === readInstallerPath()) {
    installerByPage.url = url;
    return { folder: dirname(path), fileName: basename(path), ...createInstallerOptions() };
  }
  return { folder: fileKind(path) === 'dir' ? path : offlinePaths.getOfflineNormalPath() };
}

async function chooseFolder(): Promise<string | undefined> {
  const answer = await desktop.showOpenDialog(null, {
    title: '选择课件存储路径',
    properties: ['openDirectory'],
  });
  if (answer.filePaths.length === 0) OfflineLog.error('error ', answer);
  return answer.filePaths[0];
}

const showError = (text: string) => desktop.showErrorBox('课件下载', text);
