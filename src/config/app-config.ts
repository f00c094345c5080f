import { application } from '../shell';
import { TIPS } from '../vocabulary';
import { type RuntimeConfig, readRuntimeConfig } from './runtime';

/** The configuration with what is derived from it. */
export interface LoadedConfig extends RuntimeConfig {
  /** Query part for the home page's address in a test environment, else empty. */
  tipsValue: string;
}

export class AppConfig {
  private static instance: AppConfig | undefined;

  static getInstance(): AppConfig {
    AppConfig.instance ??= new AppConfig();
    return AppConfig.instance;
  }

  /**
   * Pages of the second generation get this record, those of the first get `runtimeConfig`. Each has fields that the
   * other lacks, so this is a copy: `_set` doesn't change `runtimeConfig`.
   */
  _config: LoadedConfig | undefined;
  private _uid: string | number = '';
  private _ua = '';

  /** Reads the file afresh. */
  _bootstrap(): void {
    const config = readRuntimeConfig();
    this._config = { ...config, tipsValue: config.tips ? `&${TIPS}=${config.tips}` : '' };
  }

  _get<K extends keyof LoadedConfig>(key: K): LoadedConfig[K] {
    return this.config[key];
  }

  _set<K extends keyof LoadedConfig>(key: K, value: LoadedConfig[K]): void {
    this.config[key] = value;
  }

  _getUid(): string | number {
    return this._uid;
  }

  _setUid(uid: string | number): void {
    this._uid = uid;
  }

  /** Built on first use and kept. */
  _getUserAgent(): string {
    this._ua ||= makeUserAgent(this.config, application.versions.chromium, process.platform);
    return this._ua;
  }

  private get config(): LoadedConfig {
    if (!this._config) throw new Error('app config is null');
    return this._config;
  }
}

export const studentAppConfig = AppConfig.getInstance();

export function makeUserAgent(
  config: RuntimeConfig,
  engineVersion: string,
  platform: NodeJS.Platform,
): string {
  const system = platform === 'darwin' ? 'Macintosh; Intel Mac OS X 10_15_7' : 'Windows NT 6.1; WOW64';
  const { appVersionCode, appVersion, appId } = config;
  return (
    `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${engineVersion} Safari/537.36 ` +
    `V_elmora_vc/${appVersionCode} V_elmora_vcname/${appVersion} appId/${appId}`
  );
}
