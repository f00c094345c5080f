import { readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { APP_USER_LOCAL_CACHE_PATH } from '../../config';
import { OFFLINE_LOCALSTORAGE_CACHED_KEYS } from '../../vocabulary';
import type { StorageEntry } from '../../vocabulary/contracts/first-generation';
import { readJSON, writeWhole } from './whole-files';

const keptKeys: readonly string[] = OFFLINE_LOCALSTORAGE_CACHED_KEYS;

/** What the offline home page needs of the online one's local storage. */
export class LocalStorage {
  constructor(private readonly path = join(APP_USER_LOCAL_CACHE_PATH, 'qelLocalStorage.json')) {}

  /** Settles when the file is written. A failure is only logged. */
  async createFile(entries: StorageEntry[]): Promise<void> {
    try {
      await mkdir(dirname(this.path), { recursive: true });
      await writeWhole(this.path, JSON.stringify(entries.filter(({ key }) => keptKeys.includes(key))));
      console.log('qelLocalStorage.json 创建成功: ', this.path);
    } catch (error) {
      console.error('qelLocalStorage.json 创建失败: ', error);
    }
  }

  async readFile(): Promise<StorageEntry[] | undefined> {
    try {
      return (await readJSON(this.path)) as StorageEntry[];
    } catch (error) {
      return logUnlessMissing(error);
    }
  }

  /** For a page that waits with its first script until it has the entries. */
  readFileSync(): StorageEntry[] | undefined {
    try {
      return JSON.parse(readFileSync(this.path, 'utf8'));
    } catch (error) {
      return logUnlessMissing(error);
    }
  }
}

/** Before the first visit of the online home page there is no file. */
function logUnlessMissing(error: unknown): undefined {
  if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
  console.error('qelLocalStorage.json 读取失败: ', error);
}

export const qelLocalStorage = new LocalStorage();
