/**
 * Keeps the local packages of front-end modules up to date: asks the service which there are, has new versions
 * downloaded, deletes old ones, and writes down in prefix.json what is there. Pauses while a class is on.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inBackground } from '../../base/log/background';
import { LorqLog } from '../../base/log/logger';
import { writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import type { ModulePackage } from '../../downloads/module-packages';
import { type LorqListResponse, type LorqPrefix, listModules, mergePrefix } from './module-list';
import { getModuleLRUCache, type ModuleLRUCache } from './module-lru-cache';
import { PackageTree } from './package-tree';

const REFRESH_PERIOD_MS = 1_800_000;

export interface PreloadDependencies {
  /** Root of the local packages. */
  dest: string;
  /** Where the service lists the modules. */
  listUrl: string;
  appId: string;
  /** The JSON body of an answer. */
  request(url: string): Promise<unknown>;
  /** Names of modules that must be left alone. */
  disabledModules(): string[];
  /** Fails with the first package that can't be had; those before it stay. */
  install(packages: ModulePackage[], context: { signal: AbortSignal }): Promise<void>;
  fileList?: ModuleLRUCache;
}

export class PreloadHelper {
  private readonly tree: PackageTree;
  private readonly prefixPath: string;
  /** The current version of each module with its pages. */
  private readonly fileList: ModuleLRUCache;
  /** Versions without a page: not worth another download. */
  private readonly emptyCache = new Set<string>();
  private readonly lastSeenVersions = new Map<string, string[]>();
  private timer: NodeJS.Timeout | undefined;
  /** A class has stopped the last downloads. */
  private isRefreshDue = false;
  private preparation: Promise<void> | undefined;
  private installController: AbortController | undefined;
  private notifyRefresh: (() => void) | undefined;

  constructor(private readonly dependencies: PreloadDependencies) {
    this.tree = new PackageTree(dependencies.dest);
    this.prefixPath = join(dependencies.dest, 'prefix.json');
    this.fileList = dependencies.fileList ?? getModuleLRUCache();
  }

  /** Drops expired versions, then looks at what is left; once a run. */
  prepare(): Promise<void> {
    this.preparation ??= this.tree.deleteExpiredDirs().then(() => this._getLocalHash());
    return this.preparation;
  }

  async _bootstrap(): Promise<void> {
    this.start();
    await this._request();
  }

  /**
   * What a class has stopped goes on at once: many students go straight to class, and end the client soon after it.
   */
  start(): void {
    const refresh = () => inBackground('module refresh', this._request());
    this.timer ??= setInterval(refresh, REFRESH_PERIOD_MS).unref();
    if (this.isRefreshDue) refresh();
    this.isRefreshDue = false;
  }

  /** Stops refreshes and downloads for a class. */
  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.installController?.abort();
    this.installController = undefined;
  }

  /** `fn` is called after the check of each module, and after each change of prefix.json. */
  whenRefreshDone(fn: () => void): void {
    this.notifyRefresh = fn;
  }

  async _queryPrefix(): Promise<LorqPrefix> {
    try {
      return JSON.parse(await readFile(this.prefixPath, 'utf8')) ?? {};
    } catch (error) {
      LorqLog.debug(`读取prefix文件失败: ${error}`);
      return {};
    }
  }

  async _request(): Promise<void> {
    await this.prepare();
    const answer = await this.fetchList();
    if (!answer?.data) return;
    for (const { name, resources } of listModules(answer)) {
      if (resources?.hash) await this._diff(name);
    }
    await this.downloadProcessTask(answer);
  }

  private async fetchList(): Promise<LorqListResponse | null> {
    const { appId, dest, listUrl, request } = this.dependencies;
    LorqLog.info(`------ 开始请求Lorq服务, 请求地址：${listUrl} ------`);
    try {
      const query = new URLSearchParams({ appId, osType: 'android' });
      const answer = (await request(`${listUrl}?${query}`)) as LorqListResponse;
      if (answer.errNo !== 0) {
        LorqLog.error(`PreloadHelper _request函数请求Lorq服务数据响应异常，异常码${answer.errNo}`);
      }
      LorqLog.info(`----- Lorq请求结果 modules -------- rootPath=${dest}`, answer.data?.modules);
      return answer;
    } catch (error) {
      LorqLog.error(`PreloadHelper _request函数请求Lorq服务发生错误，错误详情 -----> ${error}`);
      return null;
    }
  }

  /** Deletes the versions from earlier runs that another one has replaced. */
  private async _diff(moduleName: string): Promise<void> {
    try {
      const currentVersions = this.fileList.getLocalKeys(moduleName);
      const replacedVersions = (this.lastSeenVersions.get(moduleName) ?? []).filter(
        version => !currentVersions.includes(version),
      );
      for (const version of replacedVersions) await this.tree.remove(moduleName, version);
      this.lastSeenVersions.set(moduleName, currentVersions);
      this.notifyRefresh?.();
    } catch (error) {
      LorqLog.error(`Lorq diff 失败: ${error}`);
    }
  }

  private async downloadProcessTask(answer: LorqListResponse): Promise<void> {
    const tasks = this.tasksOf(answer);
    if (tasks.length === 0) LorqLog.debug('没有下载任务');
    else {
      // There is no timer if a class has begun meanwhile.
      this.isRefreshDue = !this.timer;
      if (!this.timer || this.installController) return;
      const areAllInstalled = await this.install(tasks);
      for (const { filename, hash } of tasks) {
        // What arrived before a failure counts, too. Otherwise every refresh would download it again.
        const isInstalled = areAllInstalled || (await this.tree.listVersions(filename)).includes(hash);
        if (isInstalled) await this.recordVersion(filename, hash);
      }
    }
    await this.updatePrefixData(answer);
    // The student may have been refused, or have turned back, before the download had stopped.
    if (this.timer) this.start();
  }

  private async install(packages: ModulePackage[]): Promise<boolean> {
    const controller = new AbortController();
    this.installController = controller;
    try {
      await this.dependencies.install(packages, controller);
      LorqLog.info('Lorq下载子任务执行完毕，开始写入本地文件');
      return true;
    } catch (error) {
      this.isRefreshDue ||= controller.signal.aborted;
      LorqLog.error(`Lorq下载子任务失败: ${messageOf(error)}`);
      return false;
    } finally {
      if (this.installController === controller) this.installController = undefined;
    }
  }

  private tasksOf(answer: LorqListResponse): ModulePackage[] {
    const { dest, disabledModules, listUrl } = this.dependencies;
    const disabledNames = disabledModules();
    // Over plain http an attacker could send other scripts, which would run in the service's pages.
    const toHttps = (url: string) => (listUrl.startsWith('https:') ? url.replace(/^http:/, 'https:') : url);
    return listModules(answer).flatMap(({ name, resources: { url, hash } = {} }) => {
      const isNotNeeded =
        !hash || this.emptyCache.has(hash) || this.fileList.getLocalKeys(name).includes(hash);
      return !url || isNotNeeded || disabledNames.includes(name)
        ? []
        : [{ tarURL: toHttps(url), dest, filename: name, hash }];
    });
  }

  private async _getLocalHash(): Promise<void> {
    await mkdir(this.tree.root, { recursive: true });
    for (const moduleName of await this.tree.listModules()) {
      const versions = await this.tree.listVersions(moduleName);
      this.lastSeenVersions.set(moduleName, versions);
      for (const version of versions) await this.recordVersion(moduleName, version);
    }
  }

  private async recordVersion(moduleName: string, version: string): Promise<void> {
    const pages = await this.tree.listPages(moduleName, version);
    if (pages.length > 0) this.fileList.put(moduleName, version, pages);
    else this.emptyCache.add(version);
  }

  /** Written only when it says something new. */
  private async updatePrefixData(answer: LorqListResponse): Promise<void> {
    const previousPrefix = await this._queryPrefix();
    const prefix = mergePrefix(answer, previousPrefix, moduleName => this.findLocalRoutes(moduleName));
    if (JSON.stringify(prefix) === JSON.stringify(previousPrefix)) return;
    await this._writePrefix(prefix);
    this.notifyRefresh?.();
  }

  private findLocalRoutes(moduleName: string): string[] {
    const [version] = this.fileList.getLocalKeys(moduleName);
    return (version && this.fileList.get(moduleName, version)) || [];
  }

  private async _writePrefix(prefix: LorqPrefix): Promise<void> {
    try {
      await writeWhole(this.prefixPath, JSON.stringify(prefix));
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === 'EACCES' || code === 'EPERM') {
        LorqLog.error(`${this.dependencies.dest} 暂无写入权限, 检查当前用户是否为管理员权限`);
      }
      console.log(`写入prefix.json错误详情:  ${JSON.stringify(error)}`);
    }
  }
}
