import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';

export interface Md5Result {
  result: 0 | 1;
  /** 32 lower-case hexadecimal digits, or "error", which equals no digest. */
  md5: string;
  desc: string;
  origPath: string;
}

export const Md5File = {
  /** Never fails. */
  async createMd5(path: string): Promise<Md5Result> {
    try {
      if ((await stat(path)).isDirectory()) throw new Error(`${path}  - Is a directory`);
      const hash = createHash('md5');
      await pipeline(createReadStream(path), hash);
      return { result: 1, md5: hash.digest('hex'), desc: '', origPath: path };
    } catch (error) {
      return { result: 0, md5: 'error', desc: String(error), origPath: path };
    }
  },
};
