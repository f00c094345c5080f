import { writeFile } from 'node:fs/promises';
import { normalize, win32 } from 'node:path';
import { exists } from '../../base/files/file-system';
import { base64OfPicture } from '../../base/tools/base64';
import { isWindows } from '../../base/tools/environment';
import type { Page } from '../../shell/types';
import { changeInOrder, saveInOrder } from './file-changes';

const JPEG_QUALITY = 100;
const positiveOrZero = (value: unknown) => (typeof value === 'number' && value > 0 ? value : 0);

/** Saves a part of the page, or all that is visible when no corner is given. Returns the picture as Base64 text. */
export async function saveScreenShot(page: Page, path: string, corners: readonly unknown[]): Promise<string> {
  const [left = 0, top = 0, right = 0, bottom = 0] = corners.map(positiveOrZero);
  const width = right - left;
  const height = bottom - top;
  const picture = await page.capture(
    width > 0 && height > 0 ? { x: left, y: top, width, height } : undefined,
  );
  const bytes = await picture.toJPEG(JPEG_QUALITY);
  await saveInOrder(path, bytes);
  return Buffer.from(bytes).toString('base64');
}

/** Windows refuses folders with a colon or a quotation mark in their names. */
const UNWANTED_CHARACTERS = new RegExp(`[\`~!@#$^&*()=|{}';,[\\].<>?${isWindows ? ':"' : ''}]`, 'g');

/**
 * Removes special characters from names of folders, because older pages make these names of lesson titles.
 * Folders that exist already keep their names, and so does the file. A name that would become empty becomes "_":
 * without that folder, a ".." after it would lead to another place.
 */
export async function cleanFolderNames(path: string): Promise<string> {
  const normalizedPath = normalize(path).replaceAll('\\', '/');
  // The drive, or the names of a server and its share: a school may keep the students' desktops there.
  const { root } = win32.parse(normalizedPath);
  const parts = normalizedPath.slice(root.length).split('/');
  const fileName = parts.pop()!;
  let folder = root;
  for (const part of parts) {
    folder += (await exists(`${folder}${part}/`))
      ? `${part}/`
      : `${part.replace(UNWANTED_CHARACTERS, '') || '_'}/`;
  }
  return folder + fileName;
}

export const decodePicture = (text: string): Buffer => Buffer.from(base64OfPicture(text), 'base64');

/** The folder has to be there. */
export function savePicture(text: string, path: string): Promise<void> {
  return changeInOrder(path, () => writeFile(normalize(path), decodePicture(text)));
}
