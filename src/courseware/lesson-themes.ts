/** The theme packages of lessons: where each lies, and what pages read of it. */
import { join } from 'node:path';
import { commonData } from '../base/class-data/common-data';
import { fileKind } from '../base/files/file-system';
import { ThemeDownloadLog } from '../base/log/logger';
import { localData } from '../base/store/local-data';
import { readJSON } from '../base/store/whole-files';
import { messageOf } from '../base/tools/failures';
import { pathBelow } from '../network/local-files';
import { LocalDataKey, type ReadyPackage, THEME_CACHE_CLEAR_MAX, THEMESourceType } from '../vocabulary';

type LessonId = number | string;
/** What is needed of a `ReadyPackage`. */
interface UnpackedTheme extends Pick<ReadyPackage, 'targetUnzipPath'> {
  extData: Pick<ReadyPackage['extData'], 'sourceType'>;
}
/** Folders by lesson and source type, as the store keeps them from one run to the next. */
type StoredThemes = Record<string, Record<string, string> | undefined>;

const keyOf = (id: LessonId, type: number) => `${id}_${type}`;
const readStoredThemes = () => (localData.get(LocalDataKey.THEME_CONFIG) ?? {}) as StoredThemes;

export class LiveRoomThemes {
  private readonly folders = new Map<string, string>();
  /** Parsed `config.json` files. */
  private readonly _themeConfig = new Map<string, unknown>();

  /** Called at every entry into a classroom: clears what is kept in memory, so that it is read from the disk again. */
  _bootstrap(): void {
    this._stop();
    ThemeDownloadLog.debug('themeManager bootstrap');
  }

  _stop(): void {
    this.folders.clear();
    this._themeConfig.clear();
  }

  _destroy(): void {
    this._stop();
    ThemeDownloadLog.debug('themeManager destroy');
  }

  /** Stores the folder of a theme package. Packages of other kinds are ignored. */
  _cacheThemeConfig(id: LessonId, { extData: { sourceType }, targetUnzipPath }: UnpackedTheme): void {
    if (!THEMESourceType.includes(sourceType)) return;
    const oldThemes = readStoredThemes();
    const lessonFolders = { ...oldThemes[id], [sourceType]: targetUnzipPath };
    const themes = dropOldThemes({ ...oldThemes, [id]: lessonFolders }, id);
    localData.set(LocalDataKey.THEME_CONFIG, themes);
    ThemeDownloadLog.info('cacheThemePath皮肤设置', JSON.stringify(themes));
    this.folders.set(keyOf(id, sourceType), targetUnzipPath);
    this._themeConfig.delete(keyOf(id, sourceType));
  }

  /** The theme folders of all lessons that pages may still ask for. */
  get storedFolders(): string[] {
    return Object.values(readStoredThemes()).flatMap(lessonFolders => Object.values(lessonFolders ?? {}));
  }

  /** The theme's folder, or an empty text. */
  _getThemePath(type: number, id: LessonId): string {
    return this.folders.get(keyOf(id, type)) || readStoredThemes()[id]?.[type] || '';
  }

  /** The configuration of each theme type asked for; an empty text for those that have none. */
  async _getThemeConfig(types: number | readonly number[], id: LessonId): Promise<Record<string, unknown>> {
    const configs: Record<string, unknown> = {};
    for (const type of [types].flat()) {
      if (THEMESourceType.includes(type)) configs[type] = await this.readConfig(type, id);
    }
    return configs;
  }

  async _getThemeFileById(name: string, type: number, id: LessonId): Promise<unknown> {
    const folder = this._getThemePath(type, id);
    return this._getFileContent(name, folder);
  }

  async _getOfflineThemeFile(name: string, folder: string): Promise<unknown> {
    ThemeDownloadLog.debug('_getOfflineThemeFile', name, folder);
    return this._getFileContent(name, folder);
  }

  /** An empty text when there is no such file in the folder. Fails for one that isn't JSON. */
  async _getFileContent(name: string, folder: string, extension = '.json'): Promise<unknown> {
    // An empty path would mean the client's working directory.
    const filePath = folder && pathBelow(folder, name.includes('.json') ? name : name + extension);
    return filePath && fileKind(filePath) === 'file' ? readJSON(filePath) : '';
  }

  private async readConfig(type: number, id: LessonId): Promise<unknown> {
    const key = keyOf(id, type);
    if (this._themeConfig.has(key)) return this._themeConfig.get(key);
    const folder = this._getThemePath(type, id);
    if (!folder) {
      ThemeDownloadLog.info(`查询皮肤配置  id=${id} sourceType=${type} 此时无配置`);
      return '';
    }
    const filePath = join(folder, 'config.json');
    if (fileKind(filePath) !== 'file') {
      ThemeDownloadLog.error(`课程皮肤读取失败,不存在此资源 sourceType=${type}`);
      return '';
    }
    try {
      const config = await readJSON(filePath);
      this._themeConfig.set(key, config);
      return config;
    } catch (error) {
      ThemeDownloadLog.error(`课程皮肤配置读取失败 sourceType=${type}`, messageOf(error));
      return '';
    }
  }
}

/** When there are too many lessons, drops all of them but this one and that of the open class. */
function dropOldThemes(themes: StoredThemes, id: LessonId): StoredThemes {
  const lessonIds = Object.keys(themes);
  if (lessonIds.length <= THEME_CACHE_CLEAR_MAX) return themes;
  ThemeDownloadLog.info('cacheThemePath皮肤设置 缓存过多的历史课程配置：', lessonIds, ' 清理完成。');
  const keptIds = [id, commonData.getLiveRoomId()].map(String);
  return Object.fromEntries(Object.entries(themes).filter(([lessonId]) => keptIds.includes(lessonId)));
}

export const theme = new LiveRoomThemes();
