import { join, sep } from 'node:path';
import { APP_USER_LOCAL_OFFLINE_PATH } from '../../config';
import { application } from '../../shell';
import { FILE_DIR } from '../../vocabulary';
import { User } from '../log/logger';
import { localData } from '../store/local-data';
import { appState, STATE } from '../store/state-hub';
import type { KeyValueStore } from '../store/store-document';

const STATE_KEYS = {
  [FILE_DIR.screenShot]: STATE.USER.SCREEN_SHOT_PATH,
  [FILE_DIR.cacheVideo]: STATE.USER.CACHE_VIDEO_PATH,
  [FILE_DIR.desktop]: STATE.USER.DESKTOP_PATH,
  [FILE_DIR.documents]: STATE.USER.DOCUMENTS_PATH,
  [FILE_DIR.vrellDocument]: STATE.USER.VRELL_DOCUMENT_PATH,
} as const;

const folderKeys = Object.keys(STATE_KEYS) as FILE_DIR[];
const isFolderKey = (key: string): key is FILE_DIR => Object.hasOwn(STATE_KEYS, key);

function findSystemFolders(): { desktop: string; documents: string } {
  try {
    return { desktop: application.getPath('desktop'), documents: application.getPath('documents') };
  } catch (error) {
    console.error('Failed to get system paths, using fallback paths:', error);
    const { HOME } = process.env;
    return {
      desktop: HOME ? join(HOME, 'Desktop') : '/tmp',
      documents: HOME ? join(HOME, 'Documents') : '/tmp',
    };
  }
}

/** Default value of each folder setting, made from the current system folders. */
export function findDefaultFolders(): Record<FILE_DIR, string> {
  const { desktop, documents } = findSystemFolders();
  const joinSubfolder = (folder: string, name: string) => join(folder, name) + sep;
  return {
    screenShot: joinSubfolder(desktop, '笔记截屏'),
    cacheVideo: APP_USER_LOCAL_OFFLINE_PATH,
    desktop: joinSubfolder(desktop, '笔记截屏'),
    documents: joinSubfolder(documents, '笔记截屏'),
    vrellDocument: joinSubfolder(documents, 'Fenmar'),
  };
}

export const USER_SETTING_DEFAULTS: Readonly<Record<string, string>> = findDefaultFolders();
export const hasDefaultValue = (key: string): boolean => Object.hasOwn(USER_SETTING_DEFAULTS, key);
export const getDefaultValue = (key: string): string | undefined =>
  hasDefaultValue(key) ? USER_SETTING_DEFAULTS[key] : undefined;

/** The student's choice of folders, kept in the persisted store and, for quick reading, in the state hub. */
export class UserSettingManager {
  private initialized = false;

  constructor(
    private readonly store: KeyValueStore = localData,
    private readonly state = appState,
  ) {}

  isInitialized(): boolean {
    return this.initialized;
  }

  async initialize(): Promise<void> {
    if (this.initialized) return;
    try {
      for (const key of folderKeys) this.loadSetting(key);
      this.initialized = true;
    } catch (error) {
      console.error('Failed to initialize UserSettingManager:', error);
      throw error;
    }
  }

  getSetting(key: string): string | undefined {
    this.checkInitialized();
    const value = this.readSetting(key);
    User.debug('getSetting', { key, value, stateKey: isFolderKey(key) ? STATE_KEYS[key] : undefined });
    if (value === undefined) console.warn(`No value found for setting ${key}, returning undefined`);
    return value;
  }

  setSetting(key: string, value: string): void {
    this.checkInitialized();
    User.info('setSetting', { key, value });
    try {
      if (isFolderKey(key)) this.state.setState(STATE_KEYS[key], value);
      this.store.set(key, value);
    } catch (error) {
      console.error(`Failed to set setting ${key}:`, error);
      throw error;
    }
  }

  resetSetting(key: string): void {
    this.checkInitialized();
    User.info('resetSetting', { key });
    const value = getDefaultValue(key);
    if (value !== undefined) this.setSetting(key, value);
    else console.warn(`No default value found for setting ${key}`);
  }

  private loadSetting(key: FILE_DIR): void {
    let value = this.store.get(key) as string | undefined;
    if (value === undefined) {
      value = USER_SETTING_DEFAULTS[key]!;
      User.info('loadSetting getDefaultValue', { key, value });
      this.store.set(key, value);
    }
    this.state.setState(STATE_KEYS[key], value);
    User.info(`loadSetting key=${key} value=${value}`);
  }

  private readSetting(key: string): string | undefined {
    const currentValue = isFolderKey(key) ? this.state.getState(STATE_KEYS[key]) : undefined;
    if (currentValue !== undefined) return currentValue;
    const storedValue = this.store.get(key) as string | undefined;
    if (storedValue !== undefined) {
      if (isFolderKey(key)) this.state.setState(STATE_KEYS[key], storedValue);
      return storedValue;
    }
    const value = getDefaultValue(key);
    if (value !== undefined) this.setSetting(key, value);
    return value;
  }

  private checkInitialized(): void {
    if (!this.initialized) {
      throw new Error('UserSettingManager is not initialized. Call initialize() first.');
    }
  }
}

export const userSettingManager = new UserSettingManager();
