/** Client of the switch service: which gray switches are on for this user, this build and this lesson. */

import { GrayControlLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { apis, runtimeConfig } from '../config';
import { LocalDataKey, OSKAL_KEY } from '../vocabulary';
import { parseJson } from '../vocabulary/parse-json';
import {
  convertAndSaveAnswer,
  getSignedInUid,
  type OneKeyQuery,
  type PostForJson,
  postForJson,
  requestService,
  type ServiceAnswer,
  toFormFields,
} from './service-request';
import type { SwitchTable } from './switch-tables';

const REQUEST_FAILURE_TEXT = "[baseOskulRequest][策略开关]请求错误',";

/** What a request says after the names of the switches, in this order. */
export interface SwitchQuery {
  uid: unknown;
  os?: unknown;
  vc?: unknown;
  appId?: unknown;
  lessonId?: unknown;
}

export interface SwitchClientDependencies {
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  post: PostForJson;
  getUid(): unknown;
  forcedSwitches: SwitchTable;
}

export class OskalConfig {
  private table: SwitchTable = {};
  /** The student whose switches were requested last. */
  private lastUid = '';

  constructor(private readonly dependencies: SwitchClientDependencies) {}

  _queryGrayConfig(key: string): unknown {
    const { forcedSwitches, store } = this.dependencies;
    if (Object.hasOwn(forcedSwitches, key)) {
      GrayControlLog.info('[OSKAL_CONFIG] 强制配置开关', key, forcedSwitches[key]);
      return forcedSwitches[key];
    }
    if (Object.hasOwn(this.table, key) && this.table[key] !== undefined) return this.table[key];
    return store.get(toStoreKey(key));
  }

  /** `init` replaces all values; otherwise only new and changed ones are taken over and stored. */
  _cacheGrayConfig(result: SwitchTable, init = false): void {
    if (init) this.seed(result);
    else this.update(result);
  }

  async _queryByKeys(keys: readonly string[], fields: SwitchQuery): Promise<SwitchTable> {
    if (!fields.uid) {
      GrayControlLog.info('[_queryByKeys][策略开关] no uid', fields.uid, '不发起请求');
      return {};
    }
    const uid = String(fields.uid);
    this.lastUid = uid;
    try {
      const answer = await this.baseOskalRequest(this.makeFormOptions(keys, fields));
      GrayControlLog.debug('oskalConfig ', keys);
      const data = answer?.data;
      // Another student may have signed in meanwhile.
      if (!data || this.lastUid !== uid) return {};
      GrayControlLog.info('[_queryByKeys][策略开关] 接口数据返回', JSON.stringify(data));
      const values = Object.fromEntries(keys.map(key => [key, this._parseData(data[key])]));
      this._cacheGrayConfig(values);
      return values;
    } catch (error) {
      GrayControlLog.error('[_queryByKeys][策略开关] _queryByKeys异常', String(error));
      return {};
    }
  }

  async queryConfigFromOskal<T>(query: OneKeyQuery<T>): Promise<T | null | undefined> {
    const { queryKey, resultHandle } = query;
    const uid = this.getUid();
    if (!uid || !queryKey) {
      GrayControlLog.info('[queryConfigFromOskal][策略开关] no uid', uid);
      return resultHandle ? resultHandle(undefined) : null;
    }
    const answer = await this.baseOskalRequest(this.makeFormOptions([queryKey], { uid }));
    GrayControlLog.info('[queryConfigFromOskal][策略开关] 接口数据返回', JSON.stringify(answer));
    return convertAndSaveAnswer(query, answer?.data, values => this._cacheGrayConfig(values));
  }

  baseOskalRequest(form: FormData): Promise<ServiceAnswer | null> {
    const url = `${runtimeConfig.appHost}${apis.oskulApi}`;
    return requestService(() => this.dependencies.post(url, form), REQUEST_FAILURE_TEXT);
  }

  makeFormOptions(keys: readonly string[], fields: SwitchQuery): FormData {
    return toFormFields({ switchKeys: `[${keys.map(key => `"${key}"`).join(',')}]`, ...fields });
  }

  /** A switch that does not apply to this user is 0, whatever its default. */
  _parseData(entry: unknown): unknown {
    const { match, val } = (entry ?? {}) as { match?: unknown; val?: unknown };
    if (match !== 1) return 0;
    return parseJson(val, 0, error => GrayControlLog.error('parseData error', entry, error));
  }

  findUpdateData(oldData: SwitchTable, newData: SwitchTable): SwitchTable {
    const changedEntries = Object.entries(newData).filter(
      ([name, value]) =>
        !Object.hasOwn(oldData, name) || JSON.stringify(oldData[name]) !== JSON.stringify(value),
    );
    return Object.fromEntries(changedEntries);
  }

  /** Pages of the service still read the older names. */
  cacheOldVersion(table: SwitchTable): void {
    GrayControlLog.debug('cacheOldVersion：', JSON.stringify(table));
    this.dependencies.store.set(LocalDataKey.GRAY_CONFIG, toLegacyRecord(table));
  }

  getUid(): unknown {
    const uid = this.dependencies.getUid();
    if (!uid) GrayControlLog.info('[策略开关] no uid');
    return uid;
  }

  private seed(result: SwitchTable): void {
    const { forcedSwitches, store } = this.dependencies;
    this.table = { ...result, ...forcedSwitches };
    store.set(LocalDataKey.OSKAL_CONFIG, this.table);
    GrayControlLog.debug('[OSKAL_CONFIG] 更新配置信息 INIT', JSON.stringify(result));
    if (Object.keys(forcedSwitches).length > 0) {
      GrayControlLog.info('[OSKAL_CONFIG] 强制配置开关', JSON.stringify(forcedSwitches));
    }
  }

  private update(result: SwitchTable): void {
    const { forcedSwitches, store } = this.dependencies;
    const changedSwitches = this.findUpdateData(this.table, result);
    const names = Object.keys(changedSwitches);
    if (names.length === 0) return;
    this.table = { ...this.table, ...changedSwitches, ...forcedSwitches };
    for (const name of names) store.set(toStoreKey(name), this.table[name]);
    GrayControlLog.info('[OSKAL_CONFIG] 更新配置信息', JSON.stringify(changedSwitches));
    this.cacheOldVersion(this.table);
  }
}

function toStoreKey(name: string): string {
  return `${LocalDataKey.OSKAL_CONFIG}.${name}`;
}

function toLegacyRecord(table: SwitchTable): SwitchTable {
  return {
    pc_newtheme_api: table[OSKAL_KEY.PC_NEWTHEME_API],
    pc_is_support_spk: table[OSKAL_KEY.PC_IS_SUPPORT_SPK],
    ENABLE_AI: !table[OSKAL_KEY.DISABLED_AI],
    useWebrtcAudio: table[OSKAL_KEY.MEDIASDK_WEBRTCAUDIO],
    ENABLE_NSOCK: 0,
    ZOZODAD_OPTIMIZE: table[OSKAL_KEY.ZOZODAD_OPTIMIZE],
    PC_CONTAINER_SWITCH: 0,
    PC_LORQ_SWITCH: table[OSKAL_KEY.PC_LORQ_SWITCH],
    rtcUseDOH: table[OSKAL_KEY.rtcUseDOH],
    WinStuJorn2NewPlayerEnableCache: table[OSKAL_KEY.JORN_NEWPLAYER_CACHE],
    UPLOADLOG_CONFIG: table[OSKAL_KEY.UPLOADLOG_CONFIG],
    tuvoApmSwitchEle: table[OSKAL_KEY.TUVOAPMSWITCHELE],
    pc_beforeclass_bv: table[OSKAL_KEY.PC_BEFORECLASS_BV],
    pc_action_switch: table[OSKAL_KEY.PC_ACTION_SWITCH],
    pc_con_protocol: table[OSKAL_KEY.PC_CONTAINER_PROTOCOL],
    pc_zozodad_refactor: table[OSKAL_KEY.PC_ZOZODAD_REFACTOR],
    PC_CDN_RETRY: table[OSKAL_KEY.PC_CDN_RETRY],
  };
}

export const oskalConfig = new OskalConfig({
  store: localData,
  post: postForJson,
  getUid: getSignedInUid,
  forcedSwitches: runtimeConfig.oskal_force ?? {},
});
