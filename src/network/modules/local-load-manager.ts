/**
 * Front-end modules from this machine instead of the network. Pages themselves always come from the service; the
 * request chain sends their assets to the scheme `preloadcached`, which is answered here from the local packages.
 */
import { createReadStream } from 'node:fs';
import { dirname, join } from 'node:path';
import { createSiteCheck } from '../../base/http/service-sites';
import { inBackground } from '../../base/log/background';
import { LorqLog } from '../../base/log/logger';
import { isDev, isMac } from '../../base/tools/environment';
import { APP_EXE_ROOT_PATH, APP_USER_DATA_PATH, endpoints, runtimeConfig } from '../../config';
import { heavyWork } from '../../downloads/heavy-work';
import { apmTool } from '../../monitoring/senders/apm';
import { grayControl } from '../../settings/gray-control';
import { network } from '../../shell';
import { IAPMToolPointName, OSKAL_KEY, VANTOR_KEY } from '../../vocabulary';
import { findFile } from '../local-files';
import { protocolInstance, type StreamAnswer } from '../schemes/protocol-service';
import { type LorqConfig, lorqConfigOf } from './lorq-config';
import { fetchMissingFile } from './missing-files';
import { parseModuleAddress } from './module-address';
import { type LorqPrefix, moduleOf } from './module-list';
import { PreloadHelper } from './preload-helper';

const REFRESH_DEBOUNCE_MS = 2000;
const PREFIX_RETRY_MS = 1000;
const LIST_LIMIT_MS = 30_000;
const UNKNOWN_TYPE = 'text/html; charset=utf-8';

export interface ModuleCachedInfo {
  module: string;
  moduleCached: boolean;
  page: string;
  pageCached: boolean;
}

export interface LocalLoadDependencies {
  appId: string;
  /** Domains of the service. */
  safeDomains: readonly string[];
  readSwitch(): unknown;
  /** Fails when the strategy setting has no member for this client. */
  readConfig(): LorqConfig;
  preloadHelper: Pick<
    PreloadHelper,
    'prepare' | '_bootstrap' | 'start' | 'stop' | 'whenRefreshDone' | '_queryPrefix'
  >;
  intercept(handler: (url: string) => Promise<StreamAnswer | null>): void;
  report(point: { point: string } & Record<string, unknown>): void;
}

export class LocalLoadManager {
  private appConfig: LorqPrefix | null = null;
  private initProtocolDone = false;
  private lorqConfig: LorqConfig = { open: false, modules: [] };
  private isEnabled = false;
  /** A fast student may be in class before the switches are known. */
  private isInClass = false;
  private refreshTimer: NodeJS.Timeout | undefined;
  private readonly reportedModules = new Set<string>();

  constructor(private readonly dependencies: LocalLoadDependencies) {}

  /** The shell is ready. */
  _initProtocol(): void {
    this.dependencies.intercept(url => this.serveFile(url));
    this.initProtocolDone = true;
    inBackground('local packages', this.dependencies.preloadHelper.prepare());
  }

  /** The gray switches are known. */
  async init(): Promise<void> {
    try {
      this.isEnabled = this._isMatch();
      if (!this.isEnabled) return LorqLog.info('Lorq服务未启动');
      const { preloadHelper } = this.dependencies;
      preloadHelper.whenRefreshDone(() => this.readPrefixSoon(REFRESH_DEBOUNCE_MS));
      await this._queryPrefix();
      inBackground('module prefetch', preloadHelper._bootstrap());
      // What there is to download then waits for the end of the class.
      if (this.isInClass) preloadHelper.stop();
      LorqLog.info('启动Lorq服务');
    } catch (error) {
      LorqLog.error(`Lorq启动失败，失败详情: ${error}`);
    }
  }

  /** A class is over, or was not entered after all. */
  _start(): void {
    this.isInClass = false;
    if (this.isEnabled) this.dependencies.preloadHelper.start();
  }

  /** A class is about to begin. */
  _stop(): void {
    this.isInClass = true;
    if (this.isEnabled) this.dependencies.preloadHelper.stop();
  }

  prefixMatch(url: string): boolean {
    const prefix = this.getPrefixPath();
    return prefix !== '' && url.includes(prefix);
  }

  getPrefixPath(): string {
    return (this.initProtocolDone && this.appConfig?.prefix_path) || '';
  }

  getModuleCachedInfo(url: string): ModuleCachedInfo {
    const uncachedInfo = { module: '', moduleCached: false, page: '', pageCached: false };
    const address = this.lorqConfig.open ? parseModuleAddress(url, this.getPrefixPath()) : null;
    if (!address) return uncachedInfo;
    const { module, page } = address;
    if (this.lorqConfig.modules.includes(module)) {
      LorqLog.info(`getModuleCachedInfo: disabled module=${module} 不进行Lorq逻辑！`);
      return { ...uncachedInfo, module, page };
    }
    const routes = this.findLocalRoutes(module);
    const pageCached = page !== '' && routes.some(route => route.split(/[\\/]/).at(-1) === page);
    return { module, page, moduleCached: routes.length > 0, pageCached };
  }

  /** The local address of an asset that is on this machine, or "". */
  urlReplace(url: string): string {
    if (!this.isEnabled || !url.startsWith('https:')) return '';
    const address = parseModuleAddress(url, this.getPrefixPath());
    // Files directly in the module's folder are parts of its pages, which come from the service.
    if (!address?.asset.includes('/') || this.lorqConfig.modules.includes(address.module)) return '';
    const filePath = this.findLocalFile(address);
    if (!filePath) return '';
    this.reportUse(address.module, filePath);
    return url.replace('https', 'preloadcached');
  }

  /** Assets that others refer to relatively never pass `urlReplace`, so the file is found by the address alone. */
  private async serveFile(url: string): Promise<StreamAnswer | null> {
    const address = parseModuleAddress(url, this.appConfig?.prefix_path ?? '');
    const filePath = (address && this.findLocalFile(address)) || (await this.fetchFromOrigin(url, address));
    if (!filePath) return null;
    const { default: mime } = await import('mime');
    const contentType = mime.getType(filePath);
    return {
      headers: {
        'Content-Type': contentType ? `${contentType}; charset=utf-8` : UNKNOWN_TYPE,
        localPath: filePath,
      },
      data: createReadStream(filePath),
    };
  }

  private async fetchFromOrigin(
    url: string,
    address: { module: string; asset: string } | null,
  ): Promise<string | null> {
    const root = address && this.findVersionFolder(address.module);
    const origin = url.replace('preloadcached', 'https');
    if (!root || !this.isOfService(origin, address.module)) return null;
    try {
      return await fetchMissingFile(origin, root, address.asset);
    } catch (error) {
      LorqLog.error('获取生产环境文件流失败', error instanceof Error ? error.message : error);
      return null;
    }
  }

  /**
   * Whether the service has its modules there. Any page can ask for any address, and what is kept for a module runs in
   * the service's pages from then on. On the same hosts there may be courseware, whose makers name its folders.
   */
  private isOfService(url: string, moduleName: string): boolean {
    const listedHosts = [this.appConfig?.host, moduleOf(this.appConfig, moduleName)?.host].flatMap(
      host => host || [],
    );
    const [beforePrefix = ''] = url.split(this.appConfig?.prefix_path ?? '', 1);
    const location = withoutScheme(beforePrefix);
    const isModuleLocation = !location.includes('/') || listedHosts.map(withoutScheme).includes(location);
    return isModuleLocation && createSiteCheck([...this.dependencies.safeDomains, ...listedHosts])(url);
  }

  private findLocalFile({ module, asset }: { module: string; asset: string }): string | null {
    const root = this.findVersionFolder(module);
    return root && asset ? findFile(root, asset) : null;
  }

  private findVersionFolder(moduleName: string): string | null {
    const [pagePath] = this.findLocalRoutes(moduleName);
    return pagePath ? dirname(pagePath) : null;
  }

  private findLocalRoutes(moduleName: string): string[] {
    return moduleOf(this.appConfig, moduleName)?.localRoutes ?? [];
  }

  private _isMatch(): boolean {
    try {
      // Without the switch, as before a first sign-in, there may be no configuration either.
      if (this.dependencies.readSwitch() !== 1) return false;
      this.lorqConfig = this.dependencies.readConfig();
      return this.lorqConfig.open;
    } catch (error) {
      LorqLog.error(`获取灰度配置失败: ${error instanceof Error ? error.message : error}`);
      return false;
    }
  }

  /** Until the prefetch has written the file for the first time, it is looked for again and again. */
  private async _queryPrefix(): Promise<void> {
    const prefix = await this.dependencies.preloadHelper._queryPrefix();
    if (prefix.prefix_path) this.appConfig = prefix;
    else this.readPrefixSoon(PREFIX_RETRY_MS);
  }

  private readPrefixSoon(delayMs: number): void {
    clearTimeout(this.refreshTimer);
    this.refreshTimer = setTimeout(() => inBackground('module list', this._queryPrefix()), delayMs).unref();
  }

  private reportUse(moduleName: string, filePath: string): void {
    if (this.reportedModules.has(moduleName)) return;
    this.reportedModules.add(moduleName);
    this.dependencies.report({
      point: IAPMToolPointName.LORQ_USED_MODULE,
      appid: this.dependencies.appId,
      module: moduleName,
      page: filePath,
    });
  }
}

/** "https://school.example/" is "school.example". */
const withoutScheme = (address: string) => address.replace(/^(https?:)?\/\/|\/$/g, '');

const appId = runtimeConfig.lorqAppId ?? 'zorudurez';
const readConfig = () => lorqConfigOf(grayControl.queryVantorConfig(VANTOR_KEY.PC_GLOBAL_CONFIG), appId);

export const localLoadManager = new LocalLoadManager({
  appId,
  safeDomains: endpoints.safeDomains,
  readSwitch: () => grayControl.queryGrayConfig(OSKAL_KEY.PC_LORQ_SWITCH),
  readConfig,
  preloadHelper: new PreloadHelper({
    dest:
      isMac && !isDev ? join(APP_EXE_ROOT_PATH, '../Resources/preload') : join(APP_USER_DATA_PATH, 'preload'),
    listUrl: runtimeConfig.lorqUrl ?? '',
    appId,
    request: async url => (await network.request({ url, cookies: false, timeout: LIST_LIMIT_MS })).json(),
    disabledModules: () => readConfig().modules,
    install: (packages, context) => heavyWork.run('installModules', packages, context),
  }),
  intercept: handler => protocolInstance.interceptCustomStreamProtocol('preloadcached', handler),
  report: point => apmTool._log2APMV2(point),
});
