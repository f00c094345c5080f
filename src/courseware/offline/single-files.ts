/** Files that a student saves beside the queue of lessons: plain ones, and a lesson's notes. */

import { asPlainName } from '../../base/files/plain-names';
import { OfflineLog } from '../../base/log/logger';
import { Downloader } from '../../downloads/downloader';
import type { TransferEnd, TransferStats } from '../../downloads/transfer-records';
import { desktop } from '../../shell';
import { offlinePaths } from './offline-paths';

/** Fails after so long without a byte (ms). */
const SILENCE = 200_000;

export interface FileListener {
  progress(stats: TransferStats): void;
  end(file: TransferEnd): void;
  error?(): void;
}
export interface FilePlace {
  folder: string;
  fileName?: string;
  /** For a program. */
  onlyHttps?: boolean;
}
export interface NotesRequest {
  url: string;
  /** The file's name in the student's folder. */
  name: string;
  _nid?: string;
}

/** Begins at once; the answer can stop it. */
export function saveFile(
  { url, folder, fileName, onlyHttps }: FilePlace & { url: string },
  listener: FileListener,
): Downloader {
  const file = new Downloader(url, folder, {
    fileName,
    onlyHttps,
    override: true,
    timeout: SILENCE,
    progressThrottle: 1000,
  });
  file.on('progress', stats => listener.progress(stats));
  file.start().then(
    end => end && listener.end(end),
    () => listener.error?.(),
  );
  return file;
}

/** One lesson's notes at a time, into a folder that the student picks. */
export class NotesDownload {
  private running: Downloader | undefined;

  async start({ url, name }: NotesRequest, listener: FileListener): Promise<void> {
    if (this.running) return tell('当前正在下载课件中，请稍后再试');
    const canChoose = desktop.has('open-dialog');
    const folder = canChoose ? await chosenFolder() : offlinePaths.getOfflineNotesPath();
    if (!folder) return tell('未找到存储文件夹，请重新选择尝试下载！');
    if (this.running) return tell('当前正在下载课件中，请稍后再试');
    const free = () => {
      this.running = undefined;
    };
    this.running = saveFile(
      { url, folder, fileName: name && asPlainName(name) },
      {
        progress: stats => listener.progress(stats),
        end: file => {
          free();
          listener.end(file);
          // Nobody has told the student where they are.
          if (!canChoose) desktop.showItemInFolder(file.filePath);
        },
        error: () => {
          free();
          void tell('下载异常，请稍后尝试！');
        },
      },
    );
  }

  stop(): void {
    this.running?.stop();
    this.running = undefined;
  }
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
