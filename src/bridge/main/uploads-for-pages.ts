/** Files and pictures that pages have the main process upload to the service. */
import { openAsBlob } from 'node:fs';
import { basename } from 'node:path';
import { netRequest } from '../../base/http/net-request';
import { apis, UPLOAD_FILE_TOKEN } from '../../config';
import { waitForChanges } from './file-changes';
import { decodePicture } from './pictures';

const UPLOAD_TIME_LIMIT_MS = 10_000;
/** A slow line gets the time that a large file needs over it. */
const SLOWEST_BYTES_PER_MS = 10;

export async function uploadFile(path: string, fileType: unknown): Promise<unknown> {
  const file = await openForForm(path);
  return upload(
    apis.UPLOAD_FILE,
    {
      fileType: String(fileType),
      fileToken: UPLOAD_FILE_TOKEN,
      filename: 'file',
      file,
    },
    UPLOAD_TIME_LIMIT_MS + Math.ceil(file.size / SLOWEST_BYTES_PER_MS),
  );
}

export function uploadPicture(text: string): Promise<unknown> {
  const picture = new File([new Uint8Array(decodePicture(text))], 'uploadPhotoToCDN.jpg', {
    type: 'image/jpeg',
  });
  return upload(apis.UPLOAD_PIC, { image: picture });
}

/** Uploads a picture on which the student has marked something. */
export async function uploadMarkedPicture(path: string): Promise<unknown> {
  return upload(apis.UPLOAD_MARK_PIC, { act: 'picture', image: await openForForm(path) });
}

/** A file as a browser's form sends it, with its name and type. */
async function openForForm(path: string): Promise<File> {
  await waitForChanges(path);
  const { default: mime } = await import('mime');
  return new File([await openAsBlob(path)], basename(path), { type: mime.getType(path) ?? '' });
}

async function upload(
  url: string,
  fields: Record<string, string | Blob>,
  timeoutMs?: number,
): Promise<unknown> {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) {
    if (typeof value === 'string') form.append(name, value);
    else form.append(name, value);
  }
  const response = await netRequest(url, { method: 'POST', body: form, timeout: timeoutMs });
  return response.json();
}
