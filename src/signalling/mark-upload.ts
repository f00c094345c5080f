import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { netRequest } from '../base/http/net-request';
import { SocketMarkPointLog } from '../base/log/logger';
import { apis } from '../config';
import type { SendArchive } from './mark-log';

const UPLOAD_LIMIT_MS = 10_000;

/** Succeeds only if the response has a success status and is JSON. Any other response is not from the collector. */
export const sendMarkArchive: SendArchive = async (query, archivePath) => {
  SocketMarkPointLog.info('上传长链接日志 地址：', apis.LCS_MARK_UPLOAD_SERVER, query);
  try {
    const body = new FormData();
    body.set(
      'upload',
      new File([await readFile(archivePath)], basename(archivePath), { type: 'application/zip' }),
    );
    const options = { method: 'POST', query, body, timeout: UPLOAD_LIMIT_MS };
    const response = await netRequest(apis.LCS_MARK_UPLOAD_SERVER, options);
    await response.json();
    return response.ok;
  } catch (error) {
    SocketMarkPointLog.error('上传长链接日志异常: ', error);
    return false;
  }
};
