/** Asks the service for a newer installer, opens installers, and reports how the upgrade goes. Opens no window. */
import { createHash } from 'node:crypto';
import { createReadStream, existsSync, statSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { type NetResponse, netRequest } from '../base/http/net-request';
import { AppUpgradeLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { isMac, macSystemVersion } from '../base/tools/environment';
import { messageOf } from '../base/tools/failures';
import { isObject } from '../base/tools/type-guards';
import type { Fields } from '../base/tools/urls';
import { apis, cdnStats, runtimeConfig, UPDATE_TRUST } from '../config';
import { apmTool } from '../monitoring/senders/apm';
import { TrackingPoint, tracingInstance } from '../monitoring/senders/tracking';
import { cdnRetryService } from '../network';
import { application, desktop } from '../shell';
import { rm } from '../shell/tools/held-files';
import { IAPMToolPointName, type IUpdateStatus, LocalDataKey, type UpdateEvent } from '../vocabulary';
import type { UpdateInfo, UpdateResponse } from '../vocabulary/contracts/update';
import { hotUpdateManager } from './hot/hot-update-manager';
import type { StoredUpdateInfo } from './manual-download';
import { checkSignature, type SignedManifest } from './signature';

const CHECK_LIMIT_MS = 3000;
/** Together with the check, this is less than a student on the way to class waits for. */
const SIGNATURE_LIMIT_MS = 1500;
const DEFAULT_SYSTEM = 'win10';
const OS_CODE = isMac ? 4 : 3;
const TRIGGER_SOURCE = 255;

/** How an upgrade goes, as the service counts it. */
export const UpgradeResult = {
  NOT_OFFERED: 1,
  SKIPPED: 2,
  OFFERED: 3,
  DOWNLOAD_ASKED: 4,
  DOWNLOADED: 5,
  REPORTING: 6,
  REPORTED: 7,
  FAILED: -1,
} as const;

export const trackUpgrade = (result: (typeof UpgradeResult)[keyof typeof UpgradeResult]): void =>
  tracingInstance.log(TrackingPoint.AppUpgradeResult, result);

export class PkgUpdateLogicCore {
  /** Of the last check that was answered. */
  private trigger: string | undefined;
  private isForceUpdate: UpdateInfo['forceUpdate'] = 0;

  /** Without an answer there is no update. */
  async checkPKGUpdate(event: UpdateEvent): Promise<{ NEED_UPDATE: boolean; data: UpdateResponse }> {
    AppUpgradeLog.info('[版本更新]：updateEvent=', JSON.stringify(event));
    const query = {
      appId: runtimeConfig.appId,
      vc: runtimeConfig.appVersionCode,
      os: OS_CODE,
      triggerSource: TRIGGER_SOURCE,
      timeStamp: Date.now(),
      osVersion: systemVersion(),
      vcname: runtimeConfig.appVersion,
      lessonId: event.lessonId ?? 0,
      courseId: event.courseId ?? 0,
      uid: event.uid || appState.getState(STATE.USER.UID) || 0,
    };
    AppUpgradeLog.info('[版本更新]：query，baseQueryParams=', JSON.stringify(query));
    try {
      const answer = await checkUpdateRequest(query);
      AppUpgradeLog.info('[版本更新]：checkUpdate成功，result=', JSON.stringify(answer));
      const data = readResponse(answer);
      const isNewer = Number(data.match) === 1;
      if (isNewer && UPDATE_TRUST.key) await checkOffer(data.updateInfo);
      this.trigger = event.trigger;
      this.isForceUpdate = data.updateInfo?.forceUpdate ?? 0;
      return { NEED_UPDATE: isNewer, data };
    } catch (error) {
      AppUpgradeLog.error('[版本更新]：checkUpdate失败，e=', messageOf(error));
      return { NEED_UPDATE: false, data: {} };
    }
  }

  sendUpdateEvent({ type }: { type: IUpdateStatus }): void {
    apmTool._log2APMV2({
      point: IAPMToolPointName.UPDATE_STATIC,
      trigger: this.trigger === IAppGlobalEventEnumV2.APP_LOGIN ? 1 : 2,
      status: type,
      forceUpdate: this.isForceUpdate,
    });
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_UPDATE, { type });
  }

  setUpdateViewStatus(isOpen: boolean): void {
    appState.setState(STATE.APP.IS_OPEN_UPDATE_WINDOW, isOpen ? 1 : 0);
  }

  setUpdateCheckStatus(isRunning: boolean): void {
    appState.setState(STATE.APP.IS_OPEN_APP_UPGRADE, isRunning);
  }

  getUpdateInfo(): Partial<StoredUpdateInfo> {
    const storedInfo = localData.get(LocalDataKey.QEL_UPDATE_INFO);
    return isObject(storedInfo) ? storedInfo : {};
  }

  cacheUpdateInfo(info: StoredUpdateInfo): void {
    AppUpgradeLog.info('[版本更新]：cacheUpdateInfo ', info);
    localData.set(LocalDataKey.QEL_UPDATE_INFO, info);
  }

  /**
   * Opens an installer that was downloaded from `url`. Returns false when that has failed, when its signature isn't valid,
   * or when the student has declined it. Otherwise the client gives up its own hot update, which would be put over the
   * version that the installer brings.
   */
  async openPKG(path: string, url: string): Promise<boolean> {
    if (!existsSync(path) || !statSync(path).isFile()) {
      AppUpgradeLog.error('[版本更新]：openPKG，文件路径为空');
      return false;
    }
    try {
      await checkInstaller(path, url);
    } catch (error) {
      AppUpgradeLog.error('[版本更新]：安装包没有有效签名，不打开：', messageOf(error));
      // Somebody could find it, and open it by hand.
      await rm(path, { force: true }).catch(failure => AppUpgradeLog.error(messageOf(failure)));
      return false;
    }
    AppUpgradeLog.info('[版本更新]：开始打开文件：', path);
    const error = await desktop.openPath(path);
    if (error) {
      AppUpgradeLog.error('[版本更新]：打开文件失败或者用户手动取消： ', error);
      return false;
    }
    await hotUpdateManager.yieldToInstaller();
    return true;
  }

  /** The address comes from outside, and anything but a web page could start a program. */
  async browserDownloadPkg(url: string): Promise<void> {
    if (/^https?:\/\//i.test(url)) await desktop.openExternal(url);
    else AppUpgradeLog.error('[版本更新]：not a web address:', url);
  }

  /**
   * Reports a finished update, and then quits if told to. Fails without quitting when the service doesn't take the
   * report.
   */
  async updateSuccess(taskId: string | number, appQuit: boolean): Promise<void> {
    AppUpgradeLog.info('[版本更新]：触发更新结束');
    trackUpgrade(UpgradeResult.REPORTING);
    AppUpgradeLog.info('[版本更新]：更新上报打点');
    await updateReportRequest({
      id: taskId,
      appId: runtimeConfig.appId,
      os: OS_CODE,
      triggerSource: TRIGGER_SOURCE,
    });
    trackUpgrade(UpgradeResult.REPORTED);
    AppUpgradeLog.info('[版本更新]：更新上报打点成功，开始关闭软件');
    apmTool._log2APMV2({ point: IAPMToolPointName.CDN_RETRY_CACHE_STATS, ...cdnStats });
    if (appQuit) application.quit();
  }
}

export const pkgUpdateLogicCore = new PkgUpdateLogicCore();

export const checkUpdateRequest = (params: Fields): Promise<unknown> =>
  post(apis.CHECK_UPDATE, params, CHECK_LIMIT_MS);

export const updateReportRequest = (params: Fields): Promise<unknown> => post(apis.UPDATE_REPORT, params);

/**
 * Fails if the signature already says that the client must not run this installer. Otherwise the student would download it
 * in vain at each start. If the signature doesn't arrive in time, it is checked after the download.
 */
async function checkOffer({ url = '' }: UpdateInfo = {}): Promise<void> {
  const answer = await requestSignature(url, SIGNATURE_LIMIT_MS).catch(() => undefined);
  if (!answer) return;
  const manifest = await readManifest(answer);
  checkSignature(manifest, String(manifest.sha256), UPDATE_TRUST);
}

/** Fails if the client must not run this installer. */
async function checkInstaller(path: string, url: string): Promise<void> {
  if (!UPDATE_TRUST.key) return;
  const manifest = await readManifest(await requestSignature(await cdnRetryService.query(url)));
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  checkSignature(manifest, hash.digest('hex'), UPDATE_TRUST);
}

/** An installer's manifest has the same address, with ".sig" at the end of the path. */
async function requestSignature(url: string, timeoutMs?: number): Promise<NetResponse> {
  const signatureUrl = new URL(url);
  signatureUrl.pathname += '.sig';
  return netRequest(signatureUrl.href, { timeout: timeoutMs });
}

async function readManifest(answer: NetResponse): Promise<SignedManifest> {
  if (!answer.ok) throw new Error(`没有签名: ${answer.status}`);
  return JSON.parse(await answer.text());
}

async function post(url: string, body: Fields, timeoutMs?: number): Promise<unknown> {
  const response = await netRequest(url, { method: 'POST', body, timeout: timeoutMs });
  return JSON.parse(await response.text());
}

function readResponse(answer: unknown): UpdateResponse {
  const data = isObject(answer) && isObject(answer.data) ? answer.data : {};
  return { ...data, updateInfo: isObject(data.updateInfo) ? data.updateInfo : undefined };
}

function systemVersion(): string {
  try {
    if (isMac) return macSystemVersion();
    return String(appState.getState(STATE.APP.QEL_SYS_INFO)!.systemTypeName || DEFAULT_SYSTEM);
  } catch (error) {
    AppUpgradeLog.error('[版本更新]：获取系统信息失败，e=', error);
    return DEFAULT_SYSTEM;
  }
}
