import { createHash, createHmac } from 'node:crypto';
import { access } from 'node:fs/promises';
import { basename } from 'node:path';
import { netRequest } from '../../base/http/net-request';
import { LogLogger } from '../../base/log/logger';
import { failureText } from '../../base/tools/failures';
import { accessKeys, apis, runtimeConfig } from '../../config';
import { postReport, REPORT_KINDS } from '../senders/collector';
import { asRecord } from '../senders/values';
import { putObject, type StorageAnswer } from './object-storage';

/** How far an archive has come. */
export const LOG_SUCCESS_RATE = {
  total: 'Point_Total_001',
  success: 'Point_Success_001',
  cos: 'Point_Cos_001',
} as const;

/** Handed out by the log service: where archives are stored, and temporary credentials for it. */
interface StorageToken {
  tmpSecretID: string;
  tmpSecretKey: string;
  sessionToken: string;
  bucket: string;
  region: string;
  /** Seconds since the epoch. */
  expiredTime: number;
  /** Begins the object's key. */
  path: string;
}

const TIME_LIMIT_MS = 50_000;

/** Sends archives: first to the storage, then the service is told to record them. */
export class LogService {
  private readonly secretParams: Record<'busname' | 'rangekey' | 'source' | 'system' | 'timekey', string>;
  private readonly sign: string;
  /** In memory only: the persisted store can be read by every page and travels with the archives. */
  private token: StorageToken | undefined;

  constructor(time = Date.now()) {
    const timekey = String(time);
    const rangekey = timekey.slice(0, 11);
    const { appOs } = runtimeConfig;
    this.secretParams = { busname: 'pc', rangekey, source: appOs, system: appOs, timekey };
    const key = accessKeys.logSignature + rangekey.slice(-4);
    this.sign = generateHmacSha256(JSON.stringify(this.secretParams), key);
  }

  /** Whether the archive has arrived and is recorded under the user. Rejects when it could not be tried. */
  async upload(zipPath: string, uid: string): Promise<boolean> {
    logSuccessRate(LOG_SUCCESS_RATE.total, uid);
    const storageAnswer = await this.storeArchive(zipPath);
    if (!storageAnswer) return false;
    logSuccessRate(LOG_SUCCESS_RATE.cos, uid);
    if (!(await this.recordArchive(zipPath, uid, storageAnswer))) return false;
    logSuccessRate(LOG_SUCCESS_RATE.success, uid);
    return true;
  }

  private async storeArchive(zipPath: string): Promise<StorageAnswer | undefined> {
    const token = await this.getCosToken();
    if (!token?.bucket || !token.region) {
      LogLogger.error('参数无效，日志上传失败');
      return undefined;
    }
    await access(zipPath);
    const credentials = { ...token, tmpSecretId: token.tmpSecretID };
    const { bucket: Bucket, region: Region, path } = token;
    try {
      const answer = await putObject(credentials, {
        Bucket,
        Region,
        Key: path + basename(zipPath),
        path: zipPath,
      });
      LogLogger.debug('上传COS结果', JSON.stringify(answer));
      if (answer.statusCode === 200) return answer;
      // The storage may have revoked the token early, so the next upload gets a new one.
      this.token = undefined;
    } catch (error) {
      LogLogger.error('日志上传失败', failureText(error));
    }
    return undefined;
  }

  private async recordArchive(zipPath: string, uid: string, storageAnswer: StorageAnswer): Promise<boolean> {
    const { appOs, appId } = runtimeConfig;
    try {
      const answer = await netRequest(apis.uploadLogFile, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({
          fileName: basename(zipPath),
          fileUrl: storageAnswer.Location,
          source: appOs,
          system: appOs,
          uID: Number(uid),
          appID: appId,
          fileTime: Math.floor(Date.parse(storageAnswer.headers.date ?? new Date().toUTCString()) / 1000),
          busname: this.secretParams.busname,
          rangekey: this.secretParams.rangekey,
          timekey: this.secretParams.timekey,
          sign: this.sign,
        }),
        timeout: TIME_LIMIT_MS,
      });
      const { errNo } = asRecord(await answer.json());
      if (errNo === 0) LogLogger.info(`日志文件上传成功, 上传到uid: ${uid}`);
      else LogLogger.error('日志上传失败 errNo:', errNo);
      return errNo === 0;
    } catch (error) {
      LogLogger.error(`日志上传失败，错误详情:${failureText(error)}`);
      return false;
    }
  }

  private async getCosToken(): Promise<StorageToken | undefined> {
    if (this.token && Date.now() / 1000 < this.token.expiredTime) {
      LogLogger.info('临时token在有效期内，直接返回');
      return this.token;
    }
    try {
      // The signature is percent-encoded already; as a query parameter it would be encoded again.
      const query = `${new URLSearchParams(this.secretParams)}&sign=${this.sign}`;
      const answer = await netRequest(`${apis.getCosToken}?${query}`, { timeout: TIME_LIMIT_MS });
      const { errNo, data } = asRecord(await answer.json());
      LogLogger.debug('获取cosToken: errNo', errNo);
      this.token = errNo === 0 ? (data as StorageToken) : undefined;
    } catch (error) {
      LogLogger.error(`获取cosToken失败，错误详情:${failureText(error)}`);
      this.token = undefined;
    }
    return this.token;
  }
}

function logSuccessRate(name: string, uid: string): void {
  const { appOs, appVersionCode, appId, appName: projectId } = runtimeConfig;
  const record = { name, extData: { appOs, appVersionCode, appId, projectId }, uid, date: Date.now() };
  void postReport(REPORT_KINDS.logUpload, record, {
    onSuccess: answer => LogLogger.info('日志成功率上报状态', answer),
    onRefusal: answer => LogLogger.error('日志成功率上报失败', answer),
    onFailure: error => LogLogger.error('日志成功率上报失败', failureText(error)),
  });
}

/** Base64, percent-encoded. */
export function generateHmacSha256(text: string, key: string): string {
  if (!text || !key) throw new Error('参数不能为空');
  return encodeURIComponent(createHmac('sha256', key).update(text).digest('base64'));
}

/** A part of an archive's name. It differs even between archives of the same second, and doesn't reveal the user. */
export function generateRandomStringByUid(uid: string, length = 8): string {
  return createHash('sha256').update(`${uid}${Date.now()}`).digest('hex').slice(0, length);
}
