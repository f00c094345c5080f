/**
 *   idle ──► checking ──► offered ──► fetching ──► installing ──► the client ends
 *    ▲          │          ▲   │         │             │
 *    │          │          └───┼─────────┴─────────────┤ it failed, and can be tried again
 *    └──────────┴──────────────┴───────────────────────┘ nothing newer; skipped, or the page is lost; not reported
 *
 * A sign-in and the way into a class start a check. From "offered" on there is an update window, and the home window is
 * hidden.
 */
import { inBackground } from '../base/log/background';
import { AppUpgradeLog } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';
import { isMac } from '../base/tools/environment';
import { messageOf } from '../base/tools/failures';
import { isObject } from '../base/tools/type-guards';
import { UPDATE_TRUST } from '../config';
import { windowAdapter } from '../home/window-adapter';
import { apmTool } from '../monitoring/senders/apm';
import { serve } from '../network/serve-channels';
import { application, messages } from '../shell';
import type { MessageEvent, Unsubscribe } from '../shell/types';
import {
  IAPMToolPointName,
  IAppGlobalEventEnumV2,
  IUpdateStatus,
  type UpdateAnswer,
  type UpdateEvent,
} from '../vocabulary';
import {
  type UpdateFailure,
  type UpdateInfo,
  type UpdateResponse,
  updatePageMessages,
} from '../vocabulary/contracts/update';
import { endLaunchWindow } from '../windows/launch-window';
import { pkgUpdateLogicCore as core, trackUpgrade, UpgradeResult } from './check';
import { installerFile } from './installer';
import { checkForUpdateMac, toFeedFolder } from './mac/feed';
import { countOfferOpening } from './manual-download';
import { UpdateWindow } from './update-window';

/** How often a run of the client offers an update that can be skipped. */
const MAX_OFFERS = 1;

type Stage =
  | { name: 'idle' }
  /** `isTooLate`: somebody has gone to class meanwhile. */
  | { name: 'checking'; pendingAnswer: Promise<UpdateAnswer>; isTooLate: boolean }
  | { name: 'offered' | 'fetching' | 'installing'; offer: Offer };

interface Offer {
  data: UpdateResponse;
  stopServing: Unsubscribe;
}

/**
 * Updates the client by an installer: asks the service for a newer one, offers it in a window in place of the home
 * window, downloads and opens it, and quits. That window also shows what has failed. `core` does what needs no window:
 * it asks the service, stores how often a version was offered, opens the installer, reports the update, and quits.
 */
export class UpdateFlow {
  private readonly window = new UpdateWindow();
  private stage: Stage = { name: 'idle' };
  private offerCount = 0;
  private hasFailed = false;

  /** Each stage is also written to the state hub, where the rest of the client reads it. */
  private enter(stage: Stage): void {
    AppUpgradeLog.info(`[版本更新]：${this.stage.name} → ${stage.name}`);
    this.stage = stage;
    core.setUpdateCheckStatus(stage.name === 'checking');
    core.setUpdateViewStatus('offer' in stage);
  }

  /** Returns 1 when an update is offered; its window is open then. */
  async checkUpdate(event: UpdateEvent): Promise<UpdateAnswer> {
    const { stage } = this;
    if ('offer' in stage) {
      AppUpgradeLog.info('[版本更新]：升级窗口已打开，不再重复打开');
      return { IS_UPDATE: 1, data: stage.offer.data };
    }
    if (stage.name === 'checking') {
      AppUpgradeLog.info('[版本更新]：APP 升级检测中');
      // With the older windows, a student on the way into class has to wait for the answer too.
      if (windowAdapter.home.generation === 'old') return stage.pendingAnswer;
      stage.isTooLate ||= event.trigger === IAppGlobalEventEnumV2.APP_BEFORE_CLASSENTER;
      return { IS_UPDATE: 0 };
    }
    const pendingAnswer = this.requestCheckUpdate(event);
    this.enter({ name: 'checking', pendingAnswer, isTooLate: false });
    return pendingAnswer;
  }

  private async requestCheckUpdate(event: UpdateEvent): Promise<UpdateAnswer> {
    try {
      const { NEED_UPDATE, data } = await core.checkPKGUpdate(event);
      AppUpgradeLog.info('[版本更新]：返回数据', JSON.stringify(data));
      if (isMac && NEED_UPDATE) await checkForUpdateMac(toFeedFolder(data.updateInfo?.url ?? ''));
      if (NEED_UPDATE && this.canOffer(data)) {
        this.offer(data);
        return { IS_UPDATE: 1, data };
      }
      trackUpgrade(UpgradeResult.NOT_OFFERED);
      AppUpgradeLog.info('[版本更新]：APP 无需升级 或者 非强升已弹出过一次');
      this.enter({ name: 'idle' });
    } catch (error) {
      trackUpgrade(UpgradeResult.FAILED);
      AppUpgradeLog.error('[版本更新]报错：先跳过更新 ', messageOf(error));
      this.returnHome();
    }
    return { IS_UPDATE: 0 };
  }

  /** No update is offered during a class, or after the student has closed the client: the next check offers it. */
  private canOffer({ updateInfo = {} }: UpdateResponse): boolean {
    const isTooLate = this.stage.name === 'checking' && this.stage.isTooLate;
    if (isTooLate || application.isQuitting || appState.getState(STATE.ROOM.ROOM_TYPE)) return false;
    // A forced update is offered at each check, unless the student can't install it: because it has no address, or because
    // it has failed and the public key rules out a download by the browser.
    const canInstall = updateInfo.url && !(UPDATE_TRUST.key && this.hasFailed);
    // The service may write 0 and false as texts, which are truthy.
    const isForced = !['', '0', 'false'].includes(String(updateInfo.forceUpdate ?? ''));
    if (isForced && canInstall) return true;
    // An update that can wait isn't offered between two rooms, or before a return to a class that has crashed. The home
    // page stays replaced then.
    return this.offerCount < MAX_OFFERS && !windowAdapter.home.isReplaced;
  }

  private offer(data: UpdateResponse): void {
    this.offerCount++;
    trackUpgrade(UpgradeResult.OFFERED);
    const { updateInfo = {} } = data;
    const pageData = toPageData(data);
    const stopServing = serve(messages, updatePageMessages, {
      UPDATE_PAGE_FINISH: this.fromPage(() => this.window.send('UPDATE_DATA', pageData)),
      UPDATE_DOWNING: this.fromPage(() => this.download(updateInfo)),
      UPDATE_SHOW_MAIN: this.fromPage(() => this.skip()),
      UPDATE_EXIT_APP: this.fromPage(() => {
        AppUpgradeLog.info('[版本更新]：用户关闭了升级窗口');
        application.quit();
      }),
      MANUAL_DOWNLOAD: this.fromPage(payload => downloadInBrowser(updateInfo, payload)),
    });
    this.enter({ name: 'offered', offer: { data, stopServing } });
    this.window.open({ onShown: () => this.replaceHome(), onLost: () => this.abandonOffer() });
    core.sendUpdateEvent({ type: IUpdateStatus.OPEN });
  }

  /**
   * Hides the other windows, but only when the offer is on the screen: otherwise no window would be there for a moment.
   */
  private replaceHome(): void {
    if (!('offer' in this.stage)) return;
    if (windowAdapter.home.isOpen) windowAdapter.home._hide();
    endLaunchWindow();
  }

  /** Takes messages from the update page only, because other pages of the client could use these channels too. */
  private fromPage(handler: (payload: Record<string, unknown>) => unknown) {
    return ({ page }: MessageEvent, message?: unknown) =>
      page === this.window.BW?.page && handler(payloadOf(message));
  }

  private skip(): void {
    AppUpgradeLog.info('[版本更新]：跳过升级');
    trackUpgrade(UpgradeResult.SKIPPED);
    this.returnHome();
    core.sendUpdateEvent({ type: IUpdateStatus.IGNORE });
  }

  /** Gives up the offer when its page is lost, so that the student gets back to the lessons. */
  private abandonOffer(): void {
    AppUpgradeLog.error('[版本更新]：the update page is lost');
    trackUpgrade(UpgradeResult.FAILED);
    this.returnHome();
  }

  private returnHome(): void {
    const { stage } = this;
    this.enter({ name: 'idle' });
    if (!('offer' in stage)) return;
    stage.offer.stopServing();
    installerFile.stop(stage.offer.data.updateInfo?.url ?? '');
    if (windowAdapter.home.isOpen) windowAdapter.home.showWindow();
    if (this.window.isOpen) this.window._destroy();
  }

  /** Moves the open offer to another stage; does nothing when it has been closed. */
  private moveOfferTo(name: 'offered' | 'fetching' | 'installing'): void {
    if ('offer' in this.stage && this.stage.name !== name) this.enter({ name, offer: this.stage.offer });
  }

  private async download({ url, taskId }: UpdateInfo): Promise<void> {
    core.sendUpdateEvent({ type: IUpdateStatus.DOWNLOADING });
    trackUpgrade(UpgradeResult.DOWNLOAD_ASKED);
    if (!url) return this.fail('address', 'the offer has no address');
    this.moveOfferTo('fetching');
    await installerFile.fetch(url, {
      onStart: stats => AppUpgradeLog.info('[版本更新]：开始下载更新包', stats),
      onProgress: ({ progress }) => this.window.send('UPDATE_PERCENT', progress),
      onTimeOut: ({ message }) => this.fail('download', '下载超时, 超时原因: ', message),
      onError: ({ kind, message }) =>
        this.fail(kind === 'diskFull' ? kind : 'download', '下载失败，失败详情: ', message),
      onEnd: file => {
        AppUpgradeLog.info('[版本更新]：下载完成, 文件: ', file.fileName, ', 数据: ', JSON.stringify(file));
        inBackground('installation', this.install(url, taskId));
      },
    });
  }

  private fail(failure: UpdateFailure, ...reason: string[]): void {
    // The student has closed the client, and that has ended the download.
    if (application.isQuitting) return;
    this.hasFailed = true;
    AppUpgradeLog.error(`[版本更新]：${reason.join('')}`);
    trackUpgrade(UpgradeResult.FAILED);
    this.moveOfferTo('offered');
    this.window.send('UPDATE_ERROR', failure);
  }

  /**
   * Opens the installer, unless the student has just closed the client. The upgrade is reported, and the client quits,
   * only when that has worked.
   */
  private async install(url: string, taskId: UpdateInfo['taskId'] = 0): Promise<void> {
    if (application.isQuitting) return;
    this.moveOfferTo('installing');
    trackUpgrade(UpgradeResult.DOWNLOADED);
    // The service expects it twice from the older windows.
    if (windowAdapter.home.generation === 'old') trackUpgrade(UpgradeResult.DOWNLOADED);
    this.window.send('UPDATE_COMPLETED');
    if (!(await core.openPKG(installerFile.path, url))) return this.fail('installer', '取消安装更新包');
    AppUpgradeLog.info('[版本更新] 打开安装文件成功, 地址: ', installerFile.path);
    try {
      await core.updateSuccess(taskId, true);
    } catch (error) {
      AppUpgradeLog.error('[版本更新]：更新上报打点失败', messageOf(error));
      this.returnHome();
    }
  }
}

export const updateFlow = new UpdateFlow();

/**
 * What the update page gets. Without an address it can't open the browser, which wouldn't check the installer's signature,
 * and the student can skip even a forced update that fails.
 */
function toPageData({ updateInfo = {}, ...otherFields }: UpdateResponse) {
  if (UPDATE_TRUST.key) return { ...otherFields, updateInfo: { ...updateInfo, url: '' } };
  // Without an address, the browser can't fetch the installer either.
  const manualDownload = checkManualDownload(updateInfo) && Boolean(updateInfo.url);
  return { ...otherFields, updateInfo, manualDownload };
}

/** Whether the student has seen this offer so often that a browser had better fetch the installer. */
function checkManualDownload({ vc }: UpdateInfo): boolean {
  const storedInfo = core.getUpdateInfo();
  const { needsBrowser, nextInfo } = countOfferOpening(storedInfo, vc);
  const [storedVc, count, isSame] = [storedInfo.vc, storedInfo.tryCount, storedInfo.vc === vc];
  AppUpgradeLog.info(
    `[版本更新]：当前版本信息-vc:${vc},缓存版本信息-vc:${storedVc},尝试次数:${count},sameVC:${isSame}`,
  );
  core.cacheUpdateInfo(nextInfo);
  return needsBrowser;
}

async function downloadInBrowser({ url, vc }: UpdateInfo, payload: Record<string, unknown>): Promise<void> {
  AppUpgradeLog.info('[版本更新]： 手动下载', payload);
  await core.browserDownloadPkg(String(payload.url || url));
  AppUpgradeLog.info('[版本更新]： 手动下载，打开浏览器结束');
  apmTool._log2APMV2({ point: IAPMToolPointName.MANUAL_DOWNLOAD, vc });
}

/** The newer page sends a list with one JSON text. */
function payloadOf(message: unknown): Record<string, unknown> {
  const value = Array.isArray(message) ? JSON.parse(String(message[0] ?? '{}')) : message;
  return isObject(value) ? value : {};
}
