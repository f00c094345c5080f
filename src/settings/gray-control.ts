/** Gray switches and strategy settings: the one place that every subsystem asks, answered from memory. */

import { GrayControlLog } from '../base/log/logger';
import { isMac } from '../base/tools/environment';
import { runtimeConfig } from '../config';
import { OSKAL_KEY, ZOZODAD_OPTIMIZE_DEFAULT_CONFIG } from '../vocabulary';
import { getSignedInUid, type OneKeyQuery } from './service-request';
import { type VantorConfig, vantorConfig } from './strategy-client';
import { type OskalConfig, oskalConfig, type SwitchQuery } from './switch-client';
import {
  ALL_VANTOR_KEY_DEFAULT_CONFIG,
  createDefaultSwitches,
  OSKAL_CACHED_LAST_CONFIG_KEY,
  OSKAL_CONFIG_APP_READY_KEY,
  OSKAL_CONFIG_GOCLASS_KEY,
  OSKAL_CONFIG_LOGIN_KEY,
  type SwitchTable,
  VANTOR_CONFIG_LOGIN_KEY,
  VANTOR_CONFIG_READY_KEY,
} from './switch-tables';

export interface InitConfig {
  oskal: SwitchTable;
  vantor: Record<string, unknown>;
}

export class GrayControl {
  private initConfig: InitConfig = { oskal: {}, vantor: {} };
  /** The student whose switches are in force, until another one signs in. */
  private handledUid: unknown;
  /** Lessons whose switches were requested for this student. That is done once for each lesson, even if it fails. */
  private readonly handledLessonIds = new Set<unknown>();

  constructor(
    private readonly oskal: OskalConfig,
    private readonly vantor: VantorConfig,
    private readonly getSignedInUid: () => unknown,
  ) {}

  /** Start values of this run; called before anything queries a switch. */
  setInitConfig(): void {
    const recoveredSwitches = Object.fromEntries(
      OSKAL_CACHED_LAST_CONFIG_KEY.map(key => [key, this.queryGrayConfig(key)]),
    );
    this.initConfig = {
      oskal: { ...createDefaultSwitches(isMac), ...recoveredSwitches },
      vantor: ALL_VANTOR_KEY_DEFAULT_CONFIG,
    };
    this.initGrayConfig(this.initConfig.oskal);
    this.initVantorConfig(this.initConfig.vantor);
    GrayControlLog.info(
      `setInitConfig: recover=${JSON.stringify(recoveredSwitches)} initOskalData=${JSON.stringify(this.initConfig.oskal)}`,
    );
  }

  getInitConfig(): InitConfig {
    return this.initConfig;
  }

  /** The value of a switch (a name of `OSKAL_KEY`), or nothing when nobody has configured it. Never fails. */
  queryGrayConfig<T = unknown>(key: string): T | undefined {
    const value = this.oskal._queryGrayConfig(key);
    GrayControlLog.debug('queryGrayConfig: key=', key, value);
    return value as T | undefined;
  }

  /** The value of a strategy setting (a name of `VANTOR_KEY`), or nothing. Never fails. */
  queryVantorConfig<T = unknown>(key: string): T | undefined {
    const value = this.vantor._queryVantorConfig(key);
    GrayControlLog.debug('queryVantorConfig: key=', key, value);
    return value as T | undefined;
  }

  cacheGrayConfig(result: SwitchTable): void {
    this.oskal._cacheGrayConfig(result);
  }

  initGrayConfig(result: SwitchTable): void {
    this.oskal._cacheGrayConfig(result, true);
  }

  cacheVantorConfig(result: Record<string, unknown>): void {
    GrayControlLog.debug('cacheVantorConfig: result=', result);
    this.vantor._cacheVantorConfig(result);
  }

  initVantorConfig(result: Record<string, unknown>): void {
    this.vantor._cacheVantorConfig(result, true);
  }

  async whenReady(): Promise<void> {
    const switches = await this.oskal._queryByKeys(
      OSKAL_CONFIG_APP_READY_KEY,
      this.createQuery(this.getSignedInUid()),
    );
    const settings = await this.vantor._whenReady(VANTOR_CONFIG_READY_KEY);
    GrayControlLog.debug(
      'GrayControl whenReady query success',
      JSON.stringify(switches),
      JSON.stringify(settings),
    );
  }

  async whenLogin(uid: unknown): Promise<void> {
    if (!uid || this.handledUid === uid) return;
    this.handledUid = uid;
    this.handledLessonIds.clear();
    const switches = await this.oskal._queryByKeys(OSKAL_CONFIG_LOGIN_KEY, this.createQuery(uid));
    if (this.handledUid !== uid) return;
    const open = switches[OSKAL_KEY.ZOZODAD_OPTIMIZE] ? 1 : 0;
    this.cacheGrayConfig({ [OSKAL_KEY.ZOZODAD_OPTIMIZE]: { open, ...ZOZODAD_OPTIMIZE_DEFAULT_CONFIG } });
    const settings = await this.vantor._whenLogin(VANTOR_CONFIG_LOGIN_KEY, uid);
    GrayControlLog.debug('GrayControl login query success uid=', uid, switches, settings);
  }

  async whenGoClass(lessonId: unknown): Promise<void> {
    if (!lessonId || this.handledLessonIds.has(lessonId)) return;
    this.handledLessonIds.add(lessonId);
    const query = { ...this.createQuery(this.getSignedInUid()), lessonId };
    const switches = await this.oskal._queryByKeys(OSKAL_CONFIG_GOCLASS_KEY, query);
    GrayControlLog.debug('GrayControl goClass query success lessonId=', lessonId, JSON.stringify(switches));
  }

  queryConfigFromOskal<T>(query: OneKeyQuery<T>): Promise<T | null | undefined> {
    return this.oskal.queryConfigFromOskal(query);
  }

  queryConfigFromVantor<T>(query: OneKeyQuery<T>): Promise<T | null | undefined> {
    return this.vantor.queryConfigFromVantor(query);
  }

  private createQuery(uid: unknown): SwitchQuery {
    const { appOs, appVersionCode, appId } = runtimeConfig;
    return { uid, os: appOs, vc: appVersionCode, appId };
  }
}

export const grayControl = new GrayControl(oskalConfig, vantorConfig, getSignedInUid);
