import { mkdir } from 'node:fs/promises';
import { FILE_DIR, responseCode } from '../../vocabulary';
import { pathStrFormat } from '../tools/path-format';
import { exists } from './file-system';
import { findDefaultFolders, hasDefaultValue, userSettingManager } from './user-settings';

/** The answer that pages get. */
export interface PathReply {
  code: number;
  name: string;
  data: { path?: string };
}

const LOGGED_TYPES: readonly string[] = [FILE_DIR.desktop, FILE_DIR.documents, FILE_DIR.screenShot];

/** The folder calls of the page API: the settings, with folders made on demand. */
export class FilePathManager {
  constructor(private readonly settings = userSettingManager) {}

  setPath(type: string, path: string, { create = false } = {}): Promise<PathReply> {
    return runAndReply('setDir', async () => {
      const folder = type === FILE_DIR.screenShot && path && !path.endsWith('/') ? `${path}/` : path;
      this.settings.setSetting(type, folder);
      if (create) await this.createDirectory(folder);
      return {};
    });
  }

  getPath(type: string, { autoCreate = true } = {}): Promise<PathReply> {
    return runAndReply('getDir', async () => {
      let path = this.settings.getSetting(type);
      console.log('get path', type, path);
      if (!path) {
        path = await this.getDefaultPath(type);
        this.settings.setSetting(type, path);
      }
      if (autoCreate) await this.ensureDirectoryExists(path, type);
      return { path };
    });
  }

  resetToDefault(type: string): Promise<PathReply> {
    return runAndReply('resetToDefault', async () => {
      const path = await this.getDefaultPath(type);
      this.settings.setSetting(type, path);
      return { path };
    });
  }

  async createDirectory(
    folder: string,
    options: { recursive?: boolean; mode?: number } = {},
  ): Promise<boolean> {
    const path = pathStrFormat(folder);
    try {
      if (!(await exists(path))) await mkdir(path, { recursive: true, ...options });
      return true;
    } catch (error) {
      console.error('FilePathManager.createDirectory error:', error);
      return false;
    }
  }

  async pathExists(path: string): Promise<boolean> {
    return exists(pathStrFormat(path));
  }

  async ensureDirectoryExists(folder: string, type: string): Promise<void> {
    const path = pathStrFormat(folder);
    if (await exists(path)) return;
    await mkdir(path, { recursive: true });
    if (LOGGED_TYPES.includes(type)) console.log(`Created directory for ${type}: ${path}`);
  }

  async getDefaultPath(type: string): Promise<string> {
    try {
      return hasDefaultValue(type)
        ? findDefaultFolders()[type as FILE_DIR]
        : (this.settings.getSetting(type) ?? '');
    } catch (error) {
      console.error('FilePathManager.getDefaultPath error:', error);
      return '';
    }
  }
}

async function runAndReply(name: string, work: () => Promise<PathReply['data']>): Promise<PathReply> {
  try {
    return { code: responseCode.SUCCESS, name, data: await work() };
  } catch (error) {
    console.error(`FilePathManager.${name} error:`, error);
    return { code: responseCode.INTERNAL_SERVER_ERROR, name, data: {} };
  }
}

export const filePathManager = new FilePathManager();
