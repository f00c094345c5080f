import type { RoomWindowRecord } from './behavior-log';

export interface VideoUpload {
  tmpSecretId: string;
  tmpSecretKey: string;
  sessionToken: string;
  Bucket: string;
  Region: string;
}

export class BlobURLQueue {
  add(_url: string): void {}
  /** The bytes behind the oldest address; nothing when none is queued or the page could not read it. */
  async processTask(_room: Pick<RoomWindowRecord, 'currentWindow'>): Promise<Uint8Array | undefined> {
    return undefined;
  }
}
export const blobURLQueue = new BlobURLQueue();

/** Rejects with the empty result when the recording could not be turned into an MP4 file. */
export async function saveFile(
  _buffer: Uint8Array,
  _filename: string,
): Promise<{ localPath: string; uploadFile: string }> {
  return { localPath: '', uploadFile: '' };
}

/** Rejects with the failure result when storage gave no answer. */
export async function uploadBuffer(
  _params: VideoUpload,
  _filePath: string,
  _key: string,
): Promise<{ errNo: 0 | 1; result: boolean }> {
  return { errNo: 1, result: false };
}
