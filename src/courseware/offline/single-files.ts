/** Files that a student saves beside the queue of lessons, and that are recorded nowhere: plain ones, and a lesson's notes. */

import { basename, dirname } from 'node:path';
import { existenceKind } from '../../base/files/file-system';
import { asPlainName } from '../../base/files/plain-names';
import { OfflineLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { Downloader, type FileDownloadOptions } from '../../downloads/downloader';
import { installerByPage, installerOptions, storedInstaller } from '../../downloads/installer-place';
import type { TransferEnd, TransferStats } from '../../downloads/transfer-records';
import { desktop } from '../../shell';
import { ILectureDownloadCodeNo, type OfflineLectureRequest } from '../../vocabulary';
import { offlinePaths } from './offline-paths';
import type { PageNews } from './page-news';

/** Milliseconds without data after which a download fails. */
const SILENCE = 200_000;

interface FileListener {
  progress(stats: TransferStats): void;
  end(file: TransferEnd): void;
  error(): void;
}
interface FilePlace extends FileDownloadOptions {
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
  private readonly files = new Map<Downloader, string>();
  /** Notes that are being saved, of one lesson at a time. */
  private notes: Downloader | undefined;
  /** The dialog for the notes' folder is open, or about to open. */
  private isChoosing = false;

  constructor(private readonly page: PageNews) {}

  save({ id, url, path }: OfflineLectureRequest): void {
    const file = saveFile(
      { url, ...placeOf(url, path) },
      {
        // Pages expect this speed in kilobytes a second, but the speed of notes in bytes.
        progress: stats => this.page.progress({ id, ...stats, speed: Math.round(stats.speed / 1024) }),
        end: ({ filePath, totalSize }) => {
          this.files.delete(file);
          this.page.done({ id, path: filePath, total: totalSize, current: totalSize });
        },
        error: () => {
          this.files.delete(file);
          this.page.done({ id, code: ILectureDownloadCodeNo.Failed });
        },
      },
    );
    this.files.set(file, String(id));
    file.on('stop', () => this.files.delete(file));
  }

  /** Stops the plain files with this id. */
  stopSaving(id: string): void {
    for (const [file, ownId] of this.files) {
      if (ownId === String(id)) file.stop();
    }
  }

  /** Saves a lesson's notes in a folder that the student picks. */
  async saveNotes({ url, name, _nid }: NotesRequest): Promise<void> {
    // The student has clicked again before the dialog appeared.
    if (this.isChoosing) return;
    if (this.notes) return tell('当前正在下载课件中，请稍后再试');
    const canChoose = desktop.has('open-dialog');
    this.isChoosing = canChoose;
    const folder = canChoose
      ? await chosenFolder().finally(() => {
          this.isChoosing = false;
        })
      : offlinePaths.getOfflineNotesPath();
    if (!folder) return tell('未找到存储文件夹，请重新选择尝试下载！');
    this.notes = saveFile(
      { url, folder, fileName: name && asPlainName(name) },
      {
        progress: stats => this.page.progress({ _nid, ...stats }),
        end: file => {
          this.notes = undefined;
          this.page.done({ _nid, ...file });
          // The student didn't choose the folder, so this shows where the notes are.
          if (!canChoose) desktop.showItemInFolder(file.filePath);
        },
        error: () => {
          this.notes = undefined;
          void tell('下载异常，请稍后尝试！');
        },
      },
    );
  }

  stop(): void {
    for (const file of this.files.keys()) file.stop();
    this.notes?.stop();
    this.notes = undefined;
  }
}

/** Starts a download, and returns it so that it can be stopped. */
function saveFile(
  { url, folder, ...options }: FilePlace & { url: string },
  listener: FileListener,
): Downloader {
  const file = new Downloader(url, folder, {
    override: true,
    timeout: SILENCE,
    progressThrottle: 1000,
    ...options,
  });
  file.on('progress', stats => listener.progress(stats));
  file.start().then(
    end => end && listener.end(end),
    error => {
      OfflineLog.error('download error ', url, messageOf(error));
      listener.error();
    },
  );
  return file;
}

/**
 * Where a file goes. A page names a folder; a file's path counts only if the client has given it out for an installer.
 */
function placeOf(url: string, path = ''): FilePlace {
  if (path && path === storedInstaller()) {
    installerByPage.url = url;
    return { folder: dirname(path), fileName: basename(path), ...installerOptions() };
  }
  return { folder: existenceKind(path) === 'dir' ? path : offlinePaths.getOfflineNormalPath() };
}

async function chosenFolder(): Promise<string | undefined> {
  const chosen = await desktop.showOpenDialog(null, {
    title: '选择课件存储路径',
    properties: ['openDirectory'],
  });
  if (chosen.filePaths.length === 0) OfflineLog.error('error ', chosen);
  return chosen.filePaths[0];
}

const tell = (text: string) => desktop.showErrorBox('课件下载', text);
