/** What is done to some packages after they are unpacked. */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { findAlphabeticallyFirst } from '../base/files/file-system';
import { deCryptoDEC } from '../base/files/resource-decryption';
import { copyFile } from '../base/files/tree-copies';
import { CoursewareLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { AI_DECRYPTO_KEY, APP_USER_LOCAL_LECTURE_PATH } from '../config';
import { retryWhileHeld } from '../shell/tools/held-files';
import type { ReadyPackage } from '../vocabulary';

const isInLectureFolder = (folder: string) => {
  const [topFolder] = relative(APP_USER_LOCAL_LECTURE_PATH, folder).split(sep);
  return Boolean(topFolder) && topFolder !== '..' && !topFolder!.includes(':');
};

/**
 * Decrypts the files of an AI package, but not those in its subfolders. To be called once after each unpacking: a
 * second time would garble the files.
 */
export async function decryptoAISource(folder: string): Promise<'success' | 'failed'> {
  if (!isInLectureFolder(folder)) return 'failed';
  const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  const encryptedEntries = entries.filter(entry => entry.isFile() && /\.(txt|json)/.test(entry.name));
  const outcomes: boolean[] = [];
  for (const { name } of encryptedEntries) outcomes.push(await decryptFile(join(folder, name)));
  return outcomes.every(Boolean) ? 'success' : 'failed';
}

async function decryptFile(path: string): Promise<boolean> {
  let text: string;
  try {
    const decryptedBase64 = deCryptoDEC((await readFile(path)).toString('base64'), AI_DECRYPTO_KEY);
    text = Buffer.from(decryptedBase64, 'base64').toString('utf8');
  } catch (error) {
    CoursewareLog.error(' AI解密失败 ', messageOf(error));
    return false;
  }
  try {
    // Not flushed to the disk: the class waits for this, and the next one unpacks the package anew.
    await retryWhileHeld(() => writeFile(path, text));
    CoursewareLog.info('AI资源解密写入成功', path, Date.now());
    return true;
  } catch (error) {
    CoursewareLog.error('AI资源解密写入失败', path, messageOf(error));
    return false;
  }
}

type UnpackedPackage = Pick<ReadyPackage, 'targetUnzipPath'>;

/** Copies the one entry of each HD package into the game engine's assets. */
export async function handleHDSource(
  packages: readonly UnpackedPackage[],
  engine: UnpackedPackage,
): Promise<void> {
  for (const { targetUnzipPath } of packages) {
    const names = await entriesOf(targetUnzipPath);
    const firstName = findAlphabeticallyFirst(names);
    if (!firstName) {
      CoursewareLog.info('coco移包 发现包内无文件或者文件夹', targetUnzipPath, names);
      continue;
    }
    const [from, to] = [join(targetUnzipPath, firstName), join(engine.targetUnzipPath, 'assets', firstName)];
    await copyFile(from, to, { overwrite: true }).catch(error =>
      console.log('移动cocos 包失败', error, from, to),
    );
  }
}

async function entriesOf(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    console.log('make path failed', folder);
    return [];
  }
}
