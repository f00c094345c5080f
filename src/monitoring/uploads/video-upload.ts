import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import { CosLog } from '../../base/log/logger';
import { writeWhole } from '../../base/store/whole-files';
import { retry } from '../../base/tools/attempts';
import { messageOf } from '../../base/tools/failures';
import { APP_COS_VIDEO_PATH } from '../../config';
import { rm } from '../../shell/tools/held-files';
import type { RoomWindowRecord } from '../reports/behavior-log';
import { taskThread } from '../system/task-thread';
import { putObject, type StorageCredentials } from './object-storage';

export interface VideoUpload extends StorageCredentials {
  Bucket: string;
  Region: string;
}
export interface SavedVideo {
  /** The MP4 file; empty when the recording could not be saved. */
  localPath: string;
  /** Its name in storage. */
  uploadFile: string;
}
export interface UploadResult {
  errNo: 0 | 1;
  result: boolean;
}

export const VIDEO_CONFIG = { MAX_SIZE: 10 * 1024 * 1024, UPLOAD_SUCCESS_CODE: 200 };

/** Queue of recordings under blob URLs, which only the page that made them can read. */
export class BlobURLQueue {
  private readonly waitingUrls: string[] = [];

  add(url: string): void {
    this.waitingUrls.push(url);
  }

  /** The bytes behind the oldest address; nothing when none is queued or the page could not read it. */
  async processTask({
    currentWindow,
  }: Pick<RoomWindowRecord, 'currentWindow'>): Promise<Uint8Array | undefined> {
    const url = this.waitingUrls.shift();
    if (!url || !currentWindow) return undefined;
    try {
      return Buffer.from(
        await currentWindow.page.executeJavaScript<string>(readAsBase64Script(url)),
        'base64',
      );
    } catch {
      CosLog.error('通过blob URL获取数据失败');
      return undefined;
    }
  }
}

export const blobURLQueue = new BlobURLQueue();

/** The bytes follow the last comma: the type of a recording with picture and sound, "codecs=vp8,opus", has one, too. */
const readAsBase64Script = (url: string) => `
  fetch(${JSON.stringify(url)}).then(answer => answer.blob()).then(blob => new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result.slice(reader.result.lastIndexOf(',') + 1));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  }))`;

const withExtension = (path: string, extension: 'mp4' | 'webm') =>
  path.replace(/\.(webm|mp4)$/, `.${extension}`);

/** Writes the recording and makes an MP4 file of it. */
export async function saveFile(
  buffer: Uint8Array,
  filename: string,
  folder = APP_COS_VIDEO_PATH,
  remux = (files: { webm: string; mp4: string }) => taskThread.run('remux', files),
): Promise<SavedVideo> {
  try {
    const name = findRecordingName(filename);
    // Recordings of several lessons may have the same name. One whose upload is repeated keeps its place.
    const webmPath = join(folder, `${crc32(buffer).toString(16)}-${name}`);
    const localPath = withExtension(webmPath, 'mp4');
    await mkdir(folder, { recursive: true });
    await retry(() => writeWhole(webmPath, buffer), { maxAttempts: 4 }).catch(error => {
      CosLog.error(`文件写入失败: ${messageOf(error)}`);
      throw error;
    });
    await remux({ webm: webmPath, mp4: localPath });
    const uploadFile = withExtension(name, 'mp4');
    CosLog.info(`视频转换成功, 本地磁盘路径: ${localPath}, 上传文件: ${uploadFile}`);
    return { localPath, uploadFile };
  } catch (error) {
    CosLog.error(`视频转码失败: ${messageOf(error)}`);
    return { localPath: '', uploadFile: '' };
  }
}

/** The page names the file: only a plain name that ends in ".webm" may reach the disk. */
function findRecordingName(filename: string): string {
  const name = filename.split(/[\\/:]/).findLast(part => part.endsWith('.webm'));
  if (!name) throw new Error('the recording has no name that ends in .webm');
  return name;
}

/**
 * Uploads the MP4 file. When it is in storage, deletes that file and the recording that it was made of. Otherwise both
 * stay, because there is no other copy.
 */
export async function uploadBuffer(
  params: VideoUpload,
  filePath: string,
  key: string,
): Promise<UploadResult> {
  try {
    const { size } = await stat(filePath);
    if (size > VIDEO_CONFIG.MAX_SIZE) {
      CosLog.error(`录制视频体积:${size}, 录制视频超过10MB!`);
      return { errNo: 1, result: false };
    }
    const { Bucket, Region } = params;
    const { statusCode } = await putObject(params, { Bucket, Region, Key: key, path: filePath });
    if (statusCode !== VIDEO_CONFIG.UPLOAD_SUCCESS_CODE) return { errNo: 1, result: false };
    for (const path of [filePath, withExtension(filePath, 'webm')]) await rm(path, { force: true });
    return { errNo: 0, result: true };
  } catch (error) {
    CosLog.error(`上传Cos失败, 失败详情: ${messageOf(error)}`);
    return { errNo: 1, result: false };
  }
}
