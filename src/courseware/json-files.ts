import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface JSONFiles {
  errNo: 0;
  errMsg: '';
  event: 'finish';
  file: { file: string; url: string; fileKey: string }[];
}

/** Reads the texts of all JSON files of a folder. Fails without calling `answer` if one of them can't be read. */
export async function generalGetFile(
  { path }: { path: string },
  answer: (files: JSONFiles) => void,
): Promise<void> {
  const names = (await readdir(path)).filter(name => name.indexOf('.json') > 0);
  const file = [];
  for (const name of names) {
    file.push({ file: await readFile(join(path, name), 'utf8'), url: path, fileKey: name });
  }
  answer({ errNo: 0, errMsg: '', event: 'finish', file });
}
