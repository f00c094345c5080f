/**
 *   none ──► asking ──► fetching ──► done
 *    ▲         │           │
 *    └─────────┴───────────┘ no bundle for this version, or a class begins
 *
 * A sign-in starts the check, and so does the end of a class that an update had to wait for. An update that an earlier
 * run has left staged leads to "done" at once, and so does an installer that was opened. "done" is the last stage of a
 * run. On Windows, when an update is staged, the client starts the helper as it quits.
 */
import { type ChildProcess, fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, existsSync, linkSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { netRequest } from '../../base/http/net-request';
import { inBackground } from '../../base/log/background';
import { HotUpdateLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { readJSON, writeWhole } from '../../base/store/whole-files';
import { isDev, isMac, isWindows } from '../../base/tools/environment';
import { messageOf } from '../../base/tools/failures';
import { isObject } from '../../base/tools/type-guards';
import { APP_LOG_PATH, apis, PROJECT_PATH, runtimeConfig, UPDATE_TRUST } from '../../config';
import { bandwidth } from '../../downloads/bandwidth';
import { apmTool } from '../../monitoring/senders/apm';
import { application } from '../../shell';
import { rm } from '../../shell/tools/held-files';
import { IAPMToolPointName, LocalDataKey } from '../../vocabulary';
import { bundleDownloads, bundleFailures, isGivenUp } from './bundle-failures';
import {
  fileNameOf,
  type HotUpdateResult,
  type LogEntry,
  removeQuery,
  resourcePaths,
  toJsonText,
} from './resources';
import type { HotUpdateChildMessage } from './worker';

/** The process that a line in the client's log comes from. */
enum Origin {
  client = 1,
  worker = 2,
  helper = 3,
}

/** As reports have it. */
const MAC_FLAG = isMac ? 1 : 0;

/** Failures that don't count against a bundle: it never arrived, or there was nowhere to put it. */
const EXTERNAL_FAILURES = ['downloadError', 'noAccess'];

type Stage =
  | { name: 'none' }
  | { name: 'asking' }
  | { name: 'fetching'; worker: ChildProcess }
  /** `isStaged`: by this run. Its worker may still be tidying up. */
  | { name: 'done'; worker?: ChildProcess; isStaged: boolean };

export interface HotUpdateCheck {
  appId: string;
  vc: string | number;
  os: string;
}

export interface HotUpdateCheckResponse {
  data: { match?: unknown; updateInfo?: { url?: string } };
}

export interface HotUpdateDependencies {
  /** Where the installed client has its archive. */
  resourcesPath: string;
  isDev: boolean;
  isWindows: boolean;
  /** The worker's process. */
  startWorker(url: string, resourcesPath: string): ChildProcess;
}

/** Replaces the client's resources by newer ones, without an installer. They are in use from the next start on. */
export class HotUpdateManager {
  private stage: Stage = { name: 'none' };
  private readonly paths;

  constructor(private readonly dependencies: HotUpdateDependencies) {
    this.paths = resourcePaths(dependencies.resourcesPath);
  }

  get status(): 'none' | 'updating' | 'done' {
    const { name } = this.stage;
    return name === 'none' || name === 'done' ? name : 'updating';
  }

  private enter(stage: Stage): void {
    this.log(`${this.stage.name} → ${stage.name}`);
    this.stage = stage;
  }

  /** At each sign-in, and after a class that an update had to wait for. */
  async toUpdate(): Promise<void> {
    if (this.dependencies.isDev || this.stage.name !== 'none') return;
    this.enter({ name: 'asking' });
    // An update that is still staged is put in place first. How it went is known only after that.
    if (this.dependencies.isWindows && existsSync(this.paths.staged)) {
      if (isStillBaseVersion()) return this.finishStagedUpdate();
      // An installer has brought a newer client since, which the staged update must not replace.
      await this.removeStaged();
    }
    await this.toLast();
    await this.checkVc();
  }

  /** `result.json` is deleted first. Left alone, it would report an update as done that was never put in place. */
  private async removeStaged(): Promise<void> {
    const { staged, result } = this.paths;
    if (!existsSync(staged)) return;
    for (const path of [result, staged])
      await rm(path, { recursive: true, force: true }).catch(this.logFailure);
  }

  /**
   * Starts the helper for an update that the last run has left staged: the computer was shut down with the client open.
   */
  private finishStagedUpdate(): void {
    this.enter({ name: 'done', isStaged: false });
    this.startHelper();
  }

  /** Stops the download when a class is about to be entered, which needs the whole bandwidth. */
  abort(): void {
    if (this.stage.name !== 'fetching') return;
    this.stage.worker.kill();
    this.postpone();
    this.reportStop('abort');
    this.log('更新流程中断');
  }

  /**
   * Asks again when the bandwidth is free. Otherwise students who always go to class at once would never get an update.
   */
  private postpone(): void {
    this.enter({ name: 'none' });
    bandwidth.once('released', () => {
      if (!application.isQuitting) inBackground('hot update', this.toUpdate());
    });
  }

  /** Gives up the hot update when an installer was opened, whose newer version it must not replace. */
  async yieldToInstaller(): Promise<void> {
    if (this.dependencies.isDev) return;
    const worker = 'worker' in this.stage ? this.stage.worker : undefined;
    this.enter({ name: 'done', isStaged: false });
    if (worker && worker.exitCode === null && worker.signalCode === null) {
      const whenExited = once(worker, 'exit');
      worker.removeAllListeners('message').kill();
      await whenExited;
    }
    await this.removeStaged();
  }

  onAppQuit(): void {
    const { stage } = this;
    if (stage.name === 'none') return;
    if (stage.name === 'done') {
      if (this.dependencies.isWindows && stage.isStaged) this.startHelper();
      this.log('准备退出应用更新');
      return;
    }
    this.reportStop('quit');
    this.log('更新中退出应用');
    if (stage.name === 'fetching') stage.worker.kill();
  }

  /** Reports, once, how the update of the previous run went. */
  private async toLast(): Promise<void> {
    const result = await this.takeResult();
    if (!result) {
      this.log('上次打开应用无更新');
      return;
    }
    const { isSuccess, msg, fileName, isDiskFull, isMissing, replaceTime = 0, winLogList = [] } = result;
    const hasNoEffect = isSuccess && isStillBaseVersion();
    this.log(`上次更新是否成功：${isSuccess}${hasNoEffect ? '，但版本没有变' : ''}`);
    this.report(IAPMToolPointName.PERF_XL_HOT_UPDATED, {
      winReplaceTime: replaceTime,
      winErrorMsg: msg,
      result: isSuccess && !hasNoEffect ? 1 : 0,
      isMac: MAC_FLAG,
    });
    if (this.dependencies.isWindows) this.childProcessLog(winLogList, Origin.helper);
    if (isSuccess) bundleFailures.clear();
    // Without a name the update has ended before there was any bundle.
    if (isSuccess || !fileName) return;
    const hasExternalCause = isDiskFull || isMissing || EXTERNAL_FAILURES.includes(msg!);
    if (!hasExternalCause) bundleFailures.add(fileName);
    this.log(`更新失败原因：${msg}；当前key:${fileName}；失败次数${bundleFailures.countOf(fileName)}`);
  }

  private async takeResult(): Promise<HotUpdateResult | undefined> {
    const result = await readJSON(this.paths.result).catch(() => undefined);
    if (!isObject(result)) return undefined;
    // The client may be installed on another disk than its logs: renaming wouldn't do.
    await writeWhole(join(APP_LOG_PATH, 'hotUpdateResult.json'), toJsonText(result)).catch(this.logFailure);
    await rm(this.paths.result, { force: true }).catch(this.logFailure);
    return result as unknown as HotUpdateResult;
  }

  /** If the request fails, the next sign-in asks again. */
  private async checkVc(): Promise<void> {
    const url = await this.findBundle().catch(() => undefined);
    // Meanwhile an installer may have been opened.
    if (this.stage.name !== 'asking') return;
    if (!url) this.enter({ name: 'none' });
    // On a slow line, the student may be in class before the answer is there.
    else if (bandwidth.isReserved) this.postpone();
    else this.runProcess(url);
  }

  /** The address of the bundle. Nothing when there is none for this version, or when it has failed too often. */
  private async findBundle(): Promise<string | undefined> {
    const { appId, appVersionCode: vc } = runtimeConfig;
    const params = { appId, vc, os: isMac ? 'mac-intel64' : 'windows' };
    const { data } = await this.hotUpdateCheckRequest(params);
    this.log(`Oskal检查版本请求数据：${JSON.stringify(params)};`);
    this.log(`Oskal检查版本返回数据：${JSON.stringify(data)};`);
    this.log(`Oskal检查版本是否match：${data.match};`);
    if (!data.match) return undefined;
    if (!isStillBaseVersion()) bundleDownloads.clear();
    localData.set(LocalDataKey.HOT_UPDATE_BASE, vc);
    const url = data.updateInfo?.url ?? '';
    const fileName = fileNameOf(url);
    this.log(`当前文件失败次数: ${bundleFailures.countOf(fileName)}; 文件名:${fileName}`);
    return isGivenUp(url) ? undefined : url;
  }

  private async hotUpdateCheckRequest(params: HotUpdateCheck): Promise<HotUpdateCheckResponse> {
    const answer = await netRequest(apis.CHECK_HOT_UPDATE, { method: 'POST', body: { ...params } });
    return (await answer.json()) as unknown as HotUpdateCheckResponse;
  }

  private runProcess(url: string): void {
    this.report(IAPMToolPointName.PERF_LX_HOTUPDATE_START, {});
    const startedAt = Date.now();
    this.log('准备子程序运行');
    let worker: ChildProcess;
    try {
      worker = this.dependencies.startWorker(url, this.dependencies.resourcesPath);
    } catch (error) {
      // The stage stays "asking", so this run of the client doesn't try again.
      this.logProcessError(error);
      return;
    }
    this.enter({ name: 'fetching', worker });
    worker
      .on('message', message => {
        const result = message as HotUpdateChildMessage;
        if (result.isSuccess) bundleDownloads.add(removeQuery(url));
        this.toResult(result, worker, startedAt);
      })
      .on('exit', () => this.log('子进程退出'))
      .on('error', this.logProcessError)
      .on('disconnect', () => this.log('子进程断开连接'))
      .on('close', () => this.log('子进程退出 close'));
  }

  private toResult(message: HotUpdateChildMessage, worker: ChildProcess, startedAt: number): void {
    const { isSuccess, msg, loggerList } = message;
    this.enter({ name: 'done', worker, isStaged: isSuccess });
    this.report(IAPMToolPointName.PERF_LX_HOTUPDATE_PRE_SUC, {
      preSuc: isSuccess ? 1 : 0,
      preErrorMsg: msg,
      durationTime: Date.now() - startedAt,
      downloadTime: message.download_time,
      zipTime: message.zip_time,
      checkAsarTime: message.check_archive_time,
      replaceTime: message.replace_time,
      isMac: MAC_FLAG,
    });
    this.childProcessLog(loggerList, Origin.worker);
  }

  private startHelper(): void {
    const { resourcesPath } = this.dependencies;
    const programPath = this.prepareHelper();
    try {
      const outputDescriptors = [this.paths.helperOutput, this.paths.helperErrors].map(path =>
        openSync(path, 'a'),
      );
      const helper = spawn(programPath, [`--resourcesPath=${resourcesPath}`], {
        // Not the client's own folder, which the next version deletes.
        cwd: resourcesPath,
        detached: true,
        stdio: ['ignore', ...outputDescriptors],
        windowsHide: true,
      });
      helper.on('error', this.logProcessError).unref();
      for (const descriptor of outputDescriptors) closeSync(descriptor);
    } catch (error) {
      this.logProcessError(error);
    }
  }

  /**
   * The helper is the client's program under another name. It is a hard link that is made here, because packing or
   * copying the client would turn it into a second large file. Virus scanners often remove it: then the program itself
   * is used.
   */
  private prepareHelper(): string {
    const { helper } = this.paths;
    try {
      if (!existsSync(helper)) linkSync(process.execPath, helper);
      return helper;
    } catch {
      return process.execPath;
    }
  }

  private reportStop(reason: 'abort' | 'quit'): void {
    this.report(IAPMToolPointName.PERF_LX_HOTUPDATE_PRE_SUC, {
      preSuc: 0,
      preErrorMsg: reason,
      isMac: MAC_FLAG,
    });
  }

  private report(point: IAPMToolPointName, fields: Record<string, unknown>): void {
    apmTool._log2APMV2({ point, ...fields, baseVc: localData.get(LocalDataKey.HOT_UPDATE_BASE) });
  }

  private childProcessLog(list: LogEntry[], origin: Origin): void {
    for (const { text, type } of list)
      HotUpdateLog[type === 'error' ? 'error' : 'info'](logLine(origin, text));
  }

  private log(text: string): void {
    HotUpdateLog.info(logLine(Origin.client, text));
  }

  private readonly logFailure = (error: unknown): void => {
    HotUpdateLog.error(logLine(Origin.client, messageOf(error)));
  };

  /** Logs what the processes of the worker and the helper throw. */
  private readonly logProcessError = (error: unknown): void =>
    this.logFailure(`子进程错误：${messageOf(error)}`);
}

/** Whether the client is still the version for which the last bundle was downloaded. */
const isStillBaseVersion = (): boolean =>
  String(localData.get(LocalDataKey.HOT_UPDATE_BASE)) === String(runtimeConfig.appVersionCode);

const logLine = (origin: Origin, text: string) => `[asar更新] - ${origin} - ${text}`;

export const hotUpdateManager = new HotUpdateManager({
  resourcesPath: application.getPath('resources'),
  isDev,
  isWindows,
  startWorker: (...workerArgs) => {
    const args = [...workerArgs, JSON.stringify(UPDATE_TRUST)];
    return application.children.track(fork(join(PROJECT_PATH, 'child/hot.js'), args));
  },
});
