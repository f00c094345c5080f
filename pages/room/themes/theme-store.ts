/** The themes of a lesson: their folders on the disk, and what their configurations say. */
import type { ExecutedMethod } from '../../../src/vocabulary/contracts/second-generation';
import { getByPath } from '../data/by-path';
import type { RoomCommonData } from '../data/common-data';
import type { Settings } from '../data/interaction';
import type { RoomHost } from '../kernel/host';
import { RoomLogger } from '../kernel/logger';
import { type SourceType, sourceType } from '../vocabulary/class-data';
import { readAnimationFolder, toThemeFileAddress, type VectorAnimation } from './theme-files';

export const SkinValueKind = { IMAGE: 0, LOTTIE: 1, COLOR: 2, BASE64: 3 } as const;
/** Methods of the client's theme service. */
export const ThemeExecuteMethod = {
  getThemePathById: 'getThemePathById',
  getThemeFileById: 'getThemeFileById',
  getThemeConfig: 'getThemeConfig',
  preloadTheme: 'preloadTheme',
  getNowRuntimeContainer: 'getNowRuntimeContainer',
} as const;

interface AnimationRequest {
  /** A dotted path of the configuration; its value is the animation's name. */
  name: string;
  sourceType: SourceType;
  /** The animation's name; replaces `name`. */
  originName?: string;
}
type ThemeFile = VectorAnimation | false | '' | null | undefined;

const USE_SKINS = 1;
const CONFIG_FILE_NAME = 'config';
const NEW_API_SWITCH = 'pc_newtheme_api';
const { skinInClass, skinDownload, skinInClassCurrency, skinDownloadCurrency, aiBanXue } = sourceType;
const THEME_TYPES: readonly SourceType[] = [
  skinInClass,
  skinDownload,
  skinInClassCurrency,
  skinDownloadCurrency,
  aiBanXue,
];

const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);
const isRecord = (value: unknown): value is Settings => typeof value === 'object' && value !== null;
const removeEnding = (name: unknown) => String(name).replace('.json', '');

export class ThemeStore {
  private primaryKey: string | null = null;
  private preloadingData: Settings | null = null;
  private CAN_USE_SKIN: boolean | null = null;
  private switchCurrency: boolean | null = null;
  private configJSON: Record<string, unknown> = Object.fromEntries(THEME_TYPES.map(type => [type, {}]));
  /** `false` until the client has answered. */
  private readonly themePath: Partial<Record<SourceType, string | false>> = Object.fromEntries(
    THEME_TYPES.map(type => [type, false]),
  );

  constructor(
    private readonly host: Pick<RoomHost, 'invokeMethod'>,
    protected readonly classData: RoomCommonData,
  ) {}

  /** Reads the themes' configurations and folders. The methods below then answer from memory, except for animations. */
  async getConfigJSON(request: {
    useSwitchControl?: boolean;
    sourceTypes: readonly SourceType[];
    primaryKey?: string;
  }): Promise<false | undefined> {
    const { useSwitchControl, sourceTypes } = request;
    if (useSwitchControl && !this.canUseSkin()) return false;
    try {
      const primaryKey = request.primaryKey || this.getPrimaryKey();
      const options = { sourceType: sourceTypes, primaryKey };
      const answer = await this.callHost(ThemeExecuteMethod.getThemeConfig, options);
      log('[skin] getThemeConfig', JSON.stringify(options));
      if (isRecord(answer)) this.configJSON = answer;
      else await this.getConfigJSONOld(sourceTypes, primaryKey);
      for (const type of sourceTypes) await this.getThemePathAsync(type, primaryKey);
    } catch (error) {
      RoomLogger.error('pages', '[skin] getConfigJSON has error', JSON.stringify(error));
    }
    return undefined;
  }

  /** Ends at the first theme without a configuration. */
  async getConfigJSONOld(sourceTypes: readonly SourceType[], primaryKey?: string): Promise<void> {
    console.log('config.json getConfigJSONOld');
    for (const type of sourceTypes) {
      const config = await this.getReadFileContentOld(CONFIG_FILE_NAME, primaryKey, type);
      this.configJSON[type] = config || {};
      if (!config) return;
      log('[skin] config.json 从端读(老方法)', config);
    }
  }

  async getReadFileContentOld(
    fileName: string,
    primaryKey: string | undefined,
    type: SourceType,
  ): Promise<ThemeFile> {
    try {
      const key = primaryKey ?? this.getPrimaryKey();
      const content = await this.classData.getThemeFileById?.(fileName, key, type);
      if (!isRecord(content)) log('[skin] 没有皮肤配置 CommonData.getThemeFileById(老):', content);
      return content as ThemeFile;
    } catch (error) {
      console.error('getReadFileContentOld', error);
      return false;
    }
  }

  async getThemePathAsync(type: SourceType, primaryKey = this.getPrimaryKey()): Promise<string | undefined> {
    const knownPath = this.themePath[type];
    if (knownPath !== false) return knownPath;
    const answer = await this.callHost(ThemeExecuteMethod.getThemePathById, { sourceType: type, primaryKey });
    const isFromNewApi = typeof answer === 'string' && answer !== '';
    const path = isFromNewApi ? answer : (this.classData.getThemePathById?.(primaryKey, type) ?? '');
    this.themePath[type] = path;
    log(`[skin] themePath 从端获取(${isFromNewApi ? '新' : '老'}方法)`, path);
    return path;
  }

  getThemePath(type: SourceType = skinInClass): string {
    return this.themePath[type] || '';
  }

  hasThemePath(type: SourceType): string {
    return this.getThemePath(type);
  }

  /** Null if the configuration has no such path, an empty text if the theme has no configuration at all. */
  getConfigValue(name: string, type: SourceType): unknown {
    const config = this.configJSON[type];
    if (config) return getByPath(config, name);
    RoomLogger.debug('pages', '[skin]: 正常日志 cache 没数据，将走本地默认换肤配置', type);
    return '';
  }

  getColor(name: string, type: SourceType): unknown {
    return this.getConfigValue(name, type);
  }

  getImgPath(folder: string, name: string): string {
    return toThemeFileAddress(folder, `${name}.png`);
  }

  getImage(name: string, type: SourceType): string | false {
    const value = this.getConfigValue(name, type);
    const folder = this.getThemePath(type);
    return value && folder ? this.getImgPath(folder, String(value)) : false;
  }

  /** An animation that is one file of the theme's folder. */
  async getLottie({ name, sourceType: type, originName }: AnimationRequest): Promise<ThemeFile> {
    const animationName = originName || this.getConfigValue(name, type);
    if (!animationName) return false;
    const fileName = removeEnding(animationName);
    log('[skin] fileName', fileName);
    try {
      const primaryKey = this.getPrimaryKey();
      const options = { fileName, sourceType: type, primaryKey };
      const answer = await this.callHost(ThemeExecuteMethod.getThemeFileById, options);
      return isRecord(answer) ? answer : await this.getReadFileContentOld(fileName, primaryKey, type);
    } catch {
      return false;
    }
  }

  /** An animation in a folder of its own, with its pictures. */
  async getOuterLottie({ name, sourceType: type, originName }: AnimationRequest): Promise<ThemeFile> {
    const animationName = originName || this.getConfigValue(name, type);
    if (!animationName) return false;
    const folder = this.getThemePath(type);
    try {
      return folder
        ? await readAnimationFolder(`${folder}/${removeEnding(animationName)}`, this.host)
        : undefined;
    } catch (error) {
      console.error('getOuterLottie', error);
      return false;
    }
  }

  async getSkinStatic(
    request: { name: string; type: number; jumpCanUseSkin?: boolean; fileName?: string; outer?: boolean },
    type: SourceType = skinInClass,
  ): Promise<unknown> {
    const { name, type: kind, jumpCanUseSkin = false, fileName: originName, outer = false } = request;
    if (!jumpCanUseSkin && !this.canUseSkin()) return false;
    if (kind === SkinValueKind.COLOR) return this.getColor(name, type);
    if (kind !== SkinValueKind.LOTTIE && kind !== SkinValueKind.BASE64) return undefined;
    const animation = { name, sourceType: type, originName };
    return outer ? this.getOuterLottie(animation) : this.getLottie(animation);
  }

  /** Whether the lesson may use themes. */
  canUseSkin(): boolean {
    if (this.CAN_USE_SKIN === null) {
      this.CAN_USE_SKIN = this.getPreloadingData()?.skinsDownloadType === USE_SKINS;
      log('[skin] 是否使用远程配置皮肤', this.CAN_USE_SKIN);
    }
    return this.CAN_USE_SKIN;
  }

  /**
   * Whether the newer API for themes, and with it the second currency, is switched on. While it is off, each call
   * checks again.
   */
  getSwitchCurrency(): boolean | null {
    if (this.switchCurrency !== null) return this.switchCurrency;
    try {
      if (!this.classData.getGrayConfig) this.switchCurrency = false;
      else if (this.classData.getGrayConfig()?.[NEW_API_SWITCH]) this.switchCurrency = true;
    } catch {
      this.switchCurrency = false;
    }
    log('[skin] switchCurrency 第二货币开关', this.switchCurrency);
    return this.switchCurrency;
  }

  getPrimaryKey(): string {
    if (this.primaryKey === null) {
      this.primaryKey = String(this.classData.getLiveRoomId());
      log('[skin] primaryKey 从端获取', this.primaryKey);
    }
    return this.primaryKey;
  }

  getPreloadingData(): Settings | null {
    if (!this.preloadingData) {
      this.preloadingData = this.classData.getPreloadingData() ?? null;
      log('[skin] preloadingData 从端获取');
    }
    return this.preloadingData;
  }

  private async callHost(method: ExecutedMethod, options: object): Promise<unknown> {
    if (!this.host.invokeMethod?.executeMethod || !this.getSwitchCurrency()) return undefined;
    return this.host.invokeMethod.executeMethod(method, options);
  }
}
