import { basename, dirname, join, resolve, sep, win32 } from 'node:path';
import { makeFolder } from '../base/files/file-system';
import { MAX_NAME_LENGTH, MAX_PATH_LENGTH } from '../base/files/plain-names';
import { findDefaultFolders, userSettingManager } from '../base/files/user-settings';
import { IpcLog } from '../base/log/logger';
import { writeWhole } from '../base/store/whole-files';
import { base64OfPicture, decodeBase64 } from '../base/tools/base64';
import { messageOf } from '../base/tools/failures';
import { APP_USER_THEME_CACHE_PATH } from '../config';
import { isWithin } from '../network/local-files';
import type { Page, Rectangle } from '../shell/types';
import { FILE_DIR, IMG_TYPE } from '../vocabulary';

export interface SaveOptions {
  fileType?: IMG_TYPE;
  saveTo?: string;
  /** Without extension; a name is made when there is none. */
  fileName?: string;
}
export interface CaptureOptions extends SaveOptions {
  /** In page coordinates; the whole visible page when absent. */
  rect?: Rectangle;
  /** Saves the picture in a subfolder of the user's screenshot folder, not in `saveTo`. */
  useSetting?: boolean;
  lessonName?: string;
}
export interface Capture {
  filePath: string;
  bufferData: Uint8Array;
}

type Bytes = Uint8Array | Iterable<Uint8Array>;

/** Takes a picture of a window's or a view's page and writes it to a file. */
export async function getScreenShot(target: { page: Page }, options: CaptureOptions = {}): Promise<Capture> {
  IpcLog.info('[getScreenShot] 开始截屏操作', options);
  const { fileType = IMG_TYPE.JPEG, fileName = '', rect } = options;
  const folder = chooseCaptureFolder({ ...options, saveTo: saveFolderOf(options) });
  const picture = await target.page.capture(rect && roundBounds(rect));
  const bufferData = fileType === IMG_TYPE.PNG ? await picture.toPNG() : await picture.toJPEG(90);
  const filePath = await writePicture('getScreenShot', folder, fileNameOf(fileName, fileType), bufferData);
  IpcLog.info(`[getScreenShot] 截屏完成: ${filePath}`);
  return { filePath, bufferData };
}

/** Writes a picture that a page already has, as a data URL or bare Base64 text. */
export async function SaveImg(
  options: SaveOptions & { data?: string } = {},
): Promise<{ filePath: string; base64: string }> {
  IpcLog.info('[SaveImg] 开始保存图片操作');
  const { data = '', fileType = IMG_TYPE.JPEG, fileName = '' } = options;
  const bytes = decodeBase64(base64OfPicture(data));
  const filePath = await writePicture(
    'SaveImg',
    saveFolderOf(options),
    fileNameOf(fileName, fileType),
    bytes,
  );
  IpcLog.info(`[SaveImg] 图片保存完成: ${filePath}`);
  return { filePath, base64: data };
}

/** The folder to save in. An empty `saveTo` would mean the client's working directory. */
const saveFolderOf = ({ saveTo }: SaveOptions) => saveTo || APP_USER_THEME_CACHE_PATH;

/**
 * Removes the characters that Windows doesn't allow in names. Slashes stay: a name may lead into a subfolder. Whether
 * the page may write there was decided by the name as the page gave it, so the folder must stay the same: ".|." doesn't
 * become "..", and no part of the path vanishes.
 */
export function sanitizeFileName(name: unknown): string {
  if (typeof name !== 'string' || name === '') return '';
  if (name.length > MAX_PATH_LENGTH) return 'unnamed';
  const cleanName = name.replace(/(\d):(\d+)/g, '$1-$2').replace(/[^\\/]+/g, part => {
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
    const cleanPart = part.replace(/[<>:"|?*\u0000-\u001F]/g, '').trim();
    const isEmptied = cleanPart !== part && /^[. ]*$/.test(cleanPart);
    return isEmptied || cleanPart.length > MAX_NAME_LENGTH ? 'unnamed' : cleanPart;
  });
  return cleanName || 'unnamed';
}

function fileNameOf(fileName: string, type: IMG_TYPE): string {
  const random = Math.random().toString(36).slice(2, 7);
  // The type comes from a page: it may be in capitals, or be anything else, such as a path.
  const extension = /^\w+$/.test(type) ? type.toLowerCase() : 'jpeg';
  return `${sanitizeFileName(fileName) || `${Date.now()}_${random}`}.${extension}`;
}

function roundBounds({ x, y, width, height }: Rectangle): Rectangle {
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

function getScreenShotFolder(): string {
  const folder = userSettingManager.getSetting(FILE_DIR.screenShot);
  if (!folder) throw new Error('there is no screenshot folder');
  return folder;
}

function chooseCaptureFolder({ useSetting = true, lessonName, saveTo = '' }: CaptureOptions): string {
  if (!useSetting) return saveTo;
  try {
    // Pages write folders as Windows does, on every system.
    const lastFolder = win32.basename(saveTo);
    // A page reads the name of a lesson that is called "2024" as a number.
    const name =
      String(lessonName ?? '').trim() || (['.', '..'].includes(lastFolder) ? '' : lastFolder.trim());
    if (name) {
      // Windows opens no folder whose name ends with a dot.
      const folder = joinInside(
        getScreenShotFolder(),
        sanitizeFileName(name).replace(/(?<=[^. ])[. ]+$/, ''),
      );
      IpcLog.info(`[getScreenShotPath] 使用用户设置路径: ${folder}`);
      return folder;
    }
    IpcLog.info(`[getScreenShotPath] 无有效lessonName，使用saveTo: ${saveTo}`);
  } catch (error) {
    IpcLog.error('[getScreenShotPath] 获取用户设置失败，回退到saveTo', error);
  }
  return saveTo;
}

/** A name given by a page must not lead out of the folder it belongs to. */
function joinInside(folder: string, name: string): string {
  const path = resolve(folder, `.${sep}${name}`);
  return isWithin(folder, path) ? path : join(folder, basename(path));
}

/** Writes a picture into its folder or, where that can't be written, into the screenshot folder. */
async function writePicture(step: string, folder: string, name: string, bytes: Bytes): Promise<string> {
  try {
    const path = await writeFileIn(folder, name, bytes);
    IpcLog.info(`[${step}] 文件保存成功: ${path}`);
    return path;
  } catch (error) {
    IpcLog.warn(`[${step}] 主路径保存失败，尝试回退路径`, error);
    // The page was allowed to use the name in the first folder. Here it could lead to settings or a hidden file.
    const plainName = basename(name).replace(/^\.+/, '');
    try {
      const path = await writeFileIn(getScreenShotFolder(), plainName, bytes).catch(() =>
        // The folder that the student has chosen may be on a drive that has been unplugged.
        writeFileIn(findDefaultFolders().screenShot, plainName, bytes),
      );
      IpcLog.info(`[${step}] 回退路径保存成功: ${path}`);
      return path;
    } catch (fallbackError) {
      const messages = [error, fallbackError].map(messageOf);
      IpcLog.error(`[${step}] 回退路径保存也失败`, ...messages);
      const subject = step === 'SaveImg' ? 'Image' : 'Screenshot';
      throw new Error(`${subject} save failed: ${messages[0]}. Fallback also failed: ${messages[1]}`);
    }
  }
}

async function writeFileIn(folder: string, name: string, bytes: Bytes): Promise<string> {
  const path = joinInside(folder, name);
  await makeFolder(dirname(path));
  await writeWhole(path, bytes instanceof Uint8Array ? bytes : [...bytes]);
  return path;
}
