/** Client of the strategy service: structured settings, each asked for by its own key. */

import { GrayControlLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { messageOf } from '../base/tools/failures';
import { apis } from '../config';
import { LocalDataKey, VANTOR_KEY } from '../vocabulary';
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
import { ALL_VANTOR_KEY_DEFAULT_CONFIG } from './switch-tables';

const REQUEST_FAILURE_TEXT = "[baseVantorRequest][策略开关]请求错误',";

type Settings = Record<string, unknown>;

export interface StrategyClientDependencies {
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  post: PostForJson;
  getUid(): unknown;
  getCookie(): string;
}

/** How the answered value becomes the setting, and how a failure is logged. */
const FETCHED_SETTINGS: Record<string, { read(val: unknown): unknown; failureText: string }> = {
  // Its readers parse the text themselves.
  [VANTOR_KEY.PC_GLOBAL_CONFIG]: {
    read: val => val ?? {},
    failureText: '[queryConfigFromVantor][_getGlobalConfig]失败',
  },
  [VANTOR_KEY.BW_BV_PERFORMANCE]: {
    read: val => JSON.parse(String(val)),
    failureText: '[queryConfigFromVantor][_getBVBWConfig] 失败',
  },
};

export class VantorConfig {
  private readonly table = new Map<string, unknown>();

  constructor(private readonly dependencies: StrategyClientDependencies) {}

  _queryVantorConfig(key: string): unknown {
    return this.table.get(key) || this.dependencies.store.get(`${LocalDataKey.VANTOR_CONFIG}.${key}`);
  }

  /** `init` replaces the stored record; otherwise the values are laid over it. */
  _cacheVantorConfig(result: Settings, init = false): void {
    const { store } = this.dependencies;
    const settings = init ? result : { ...recordOf(store.get(LocalDataKey.VANTOR_CONFIG)), ...result };
    if (init) GrayControlLog.debug('[VANTOR_CONFIG] 更新配置信息: INIT', JSON.stringify(settings));
    else GrayControlLog.info('[VANTOR_CONFIG] 更新配置信息:', JSON.stringify(settings));
    store.set(LocalDataKey.VANTOR_CONFIG, settings);
    for (const [key, value] of Object.entries(settings)) this.table.set(key, value);
  }

  async _whenReady(keys: readonly string[]): Promise<Settings> {
    try {
      const knownKeys = keys.filter(key => Object.hasOwn(FETCHED_SETTINGS, key));
      const values = await Promise.all(knownKeys.map(async key => [key, await this.fetchSetting(key)]));
      const settings: Settings = Object.fromEntries(values);
      this._cacheVantorConfig(settings);
      return settings;
    } catch (error) {
      GrayControlLog.error('[queryConfigFromVantor][_whenReady] error:', error);
      return {};
    }
  }

  /** Nothing is asked for at sign-in. */
  async _whenLogin(_keys: readonly string[], _uid: unknown): Promise<Settings> {
    return {};
  }

  async queryConfigFromVantor<T>(query: OneKeyQuery<T>): Promise<T | null | undefined> {
    const { queryKey, resultHandle } = query;
    const uid = this._getUID();
    if (!uid || !queryKey) {
      GrayControlLog.info('[queryConfigFromVantor][策略开关] no uid', uid);
      return resultHandle ? resultHandle(undefined) : null;
    }
    const answer = await this.baseVantorRequest(toFormFields({ key: queryKey, uid }));
    GrayControlLog.info('[queryConfigFromVantor][策略开关] 接口数据返回', JSON.stringify(answer?.data));
    return convertAndSaveAnswer(query, answer?.data, values => this._cacheVantorConfig(values));
  }

  baseVantorRequest(form: FormData): Promise<ServiceAnswer | null> {
    const cookie = this.dependencies.getCookie();
    const headers: Record<string, string> = cookie ? { Cookie: cookie } : {};
    return requestService(() => this.dependencies.post(apis.vantorApi, form, headers), REQUEST_FAILURE_TEXT);
  }

  _getUID(): unknown {
    const uid = this.dependencies.getUid();
    if (!uid) GrayControlLog.info('[vantor][策略开关] no uid');
    return uid;
  }

  /** The setting as the service has it, or its default. */
  private async fetchSetting(key: string): Promise<unknown> {
    const { read, failureText } = FETCHED_SETTINGS[key]!;
    try {
      const uid = this._getUID();
      const answer = uid ? await this.baseVantorRequest(toFormFields({ key, uid })) : undefined;
      if (answer?.data) return read(answer.data.val);
    } catch (error) {
      GrayControlLog.error(failureText, messageOf(error));
    }
    return ALL_VANTOR_KEY_DEFAULT_CONFIG[key];
  }
}

function recordOf(value: unknown): Settings {
  return typeof value === 'object' && value !== null ? (value as Settings) : {};
}

export const vantorConfig = new VantorConfig({
  store: localData,
  post: postForJson,
  getUid: getSignedInUid,
  getCookie: () => String(appState.getState(STATE.USER.COOKIE) ?? ''),
});
