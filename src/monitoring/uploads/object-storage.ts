import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { pipeline } from 'node:stream/promises';
import { AwsV4Signer } from 'aws4fetch';
import { time } from '../../base/http/server-time';
import { CosLog } from '../../base/log/logger';
import { retry } from '../../base/tools/attempts';
import { endpoints } from '../../config';

/** Temporary; whoever holds them can write until they expire, so they are neither logged nor stored. */
export interface StorageCredentials {
  tmpSecretId: string;
  tmpSecretKey: string;
  sessionToken: string;
}
export interface StoredObject {
  Bucket: string;
  Region: string;
  Key: string;
  /** The file that becomes the object. */
  path: string;
}
export interface StorageAnswer {
  statusCode: number;
  /** Where the object is. */
  Location: string;
  headers: { date?: string };
}

const MAX_ATTEMPTS = 4;
const RETRY_DELAY_MS = 300;
/** A connection that moves nothing for this long is given up. */
const IDLE_LIMIT_MS = 30_000;

/** Uploads a file to object storage. Tries again when there was no answer; resolves for an answer of any status. */
export async function putObject(
  credentials: StorageCredentials,
  object: StoredObject,
): Promise<StorageAnswer> {
  const { tmpSecretId, tmpSecretKey, sessionToken } = credentials;
  if (!tmpSecretId || !tmpSecretKey || !sessionToken) CosLog.error('Invalid COS credentials');
  const answer = await retry(() => putOnce(credentials, object), {
    maxAttempts: MAX_ATTEMPTS,
    delayMs: RETRY_DELAY_MS,
  });
  if (answer.statusCode !== 200) CosLog.error(`上传Cos失败, 失败详情: ${answer.statusCode}`);
  return answer;
}

/** Signed as every S3-compatible storage understands it. */
async function putOnce(credentials: StorageCredentials, object: StoredObject): Promise<StorageAnswer> {
  const url = addressOf(object);
  const signer = new AwsV4Signer({
    method: 'PUT',
    url,
    accessKeyId: credentials.tmpSecretId,
    secretAccessKey: credentials.tmpSecretKey,
    sessionToken: credentials.sessionToken,
    service: 's3',
    region: object.Region,
    // Storages refuse a time that is a quarter of an hour off, and so are the clocks of some computers.
    datetime: new Date(time._getNowTimeStamp()).toISOString().replace(/[:-]|\.\d+/g, ''),
  });
  const { headers } = await signer.sign();
  return sendFile(new URL(url), Object.fromEntries(headers), object.path);
}

function addressOf({ Bucket, Region, Key }: StoredObject): string {
  const root = endpoints.storage.replace('{bucket}', Bucket).replace('{region}', Region);
  const key = Key.split('/').filter(Boolean).map(encodeURIComponent).join('/');
  return `${root}/${key}`;
}

async function sendFile(url: URL, headers: Record<string, string>, path: string): Promise<StorageAnswer> {
  const { size } = await stat(path);
  const createRequest = url.protocol === 'https:' ? requestHttps : requestHttp;
  const contentHeaders = { 'content-type': 'application/octet-stream', 'content-length': size };
  const uploadRequest = createRequest(url, { method: 'PUT', headers: { ...headers, ...contentHeaders } });
  uploadRequest.setTimeout(IDLE_LIMIT_MS, () =>
    uploadRequest.destroy(new Error('the storage does not answer')),
  );
  const whenAnswered = new Promise<StorageAnswer>((resolve, reject) => {
    uploadRequest.on('error', reject).on('response', answer => {
      answer.resume();
      resolve({
        statusCode: answer.statusCode ?? 0,
        Location: answer.headers.location ?? url.href,
        headers: { date: answer.headers.date },
      });
    });
  });
  // A refusal may come before the whole file has gone out; then the answer counts, not the broken stream.
  const [answer] = await Promise.all([
    whenAnswered,
    pipeline(createReadStream(path), uploadRequest).catch(() => {}),
  ]);
  return answer;
}
