/**
 * The files that courseware may use: all that is fetched for lessons, and the folders that the student has for
 * pictures. Nothing in them starts by itself, and no page in them has more rights than courseware.
 */
import { statSync } from 'node:fs';
import { basename, relative, resolve, sep } from 'node:path';
import { hasTooLongName, MAX_PATH_LENGTH } from '../../base/files/plain-names';
import { localData } from '../../base/store/local-data';
import { isWindows } from '../../base/tools/environment';
import { pathStrFormat } from '../../base/tools/path-format';
import { APP_DATA_PATH, APP_HOME_PATH, APP_USER_DATA_PATH, APP_USER_LOCAL_TEMP_PATH } from '../../config';
import { isInside } from '../../shell/network/allowed-files';
import { FILE_DIR, qelliveprotocol, sourceNameNoMap, TEMP_SUB_PATH_ENUM } from '../../vocabulary';
import { LOCAL_RESOURCE_FOLDERS } from '../local-files';
import { protocolConvert } from '../schemes/protocol-convert';

const { screenShot, desktop, documents, vrellDocument } = FILE_DIR;
const PICTURE_FOLDER_KEYS = [screenShot, desktop, documents, vrellDocument];

/**
 * Folders in which programs keep their settings: "Library" or ".config" in the student's home. On Windows, "AppData", its
 * two older names, which still lead there, and the roaming folder. There the names count in any place, because a school may
 * keep these folders on the drive that the student has chosen for pictures. If the roaming folder is a whole drive and so
 * has no name, the client's own folder in it counts.
 */
const SETTINGS_FOLDER_NAMES = (
  isWindows
    ? [
        'AppData',
        'Application Data',
        'Local Settings',
        basename(APP_DATA_PATH) || basename(APP_USER_DATA_PATH),
      ]
    : relative(APP_HOME_PATH, APP_DATA_PATH).split(sep, 1)
)
  .map(normalizeName)
  .filter(Boolean);

const { LECTURE, DOWNLOAD } = TEMP_SUB_PATH_ENUM;
const PACKAGE_FOLDER_NAMES = new Set(
  [LECTURE, DOWNLOAD, ...LOCAL_RESOURCE_FOLDERS.map(([, folder]) => folder.split('/', 1)[0]!)].map(
    normalizeName,
  ),
);
/** The model that recognises faces and gestures. Pages fetch it by themselves, and it is only data. */
const MODEL_FOLDERS = [`${LECTURE}/AI`, `${DOWNLOAD}/${sourceNameNoMap.AI}`];

/** Takes a path or an address, as pages write them. */
export function isLessonFile(pathOrAddress: unknown): boolean {
  if (
    typeof pathOrAddress !== 'string' ||
    pathOrAddress.length > MAX_PATH_LENGTH ||
    leadsOutWhenReadAsPath(pathOrAddress)
  )
    return false;
  const path = pathOf(pathOrAddress);
  if (hasTooLongName(path)) return false;
  return (
    isInside(APP_USER_LOCAL_TEMP_PATH, path) ||
    PICTURE_FOLDER_KEYS.some(key => isInPictureFolder(localData.get(key), path))
  );
}

/**
 * Windows knows a folder by other names, too, which would pass for folders of their own: "Courseware" is "COURSE~1" and
 * "Courseware::$INDEX_ALLOCATION".
 */
const isWindowsAlias = (name: string): boolean => isWindows && /^\w{1,6}~\d+(\.\w{0,3})?$|:./.test(name);

/**
 * Whether the path lies in a folder for pictures. That may be the student's whole home, so settings and hidden files
 * are excluded.
 */
function isInPictureFolder(folder: unknown, path: string): boolean {
  if (typeof folder !== 'string' || !folder || !isInside(folder, path)) return false;
  const [topFolderInHome = ''] = relative(APP_HOME_PATH, path).split(sep);
  const names = relative(folder, path).split(sep);
  const folderNames = isWindows ? [topFolderInHome, ...names] : [topFolderInHome];
  if (folderNames.some(name => SETTINGS_FOLDER_NAMES.includes(normalizeName(name)))) return false;
  return !names.some(name => isHidden(name) || isWindowsAlias(name));
}

/**
 * Whether courseware may also write and delete the file. Packages are excluded, because a changed one would affect
 * every later lesson that uses it.
 */
export function isWritableLessonFile(pathOrAddress: unknown): boolean {
  if (!isLessonFile(pathOrAddress)) return false;
  const path = pathOf(pathOrAddress as string);
  const pathInTemp = relative(APP_USER_LOCAL_TEMP_PATH, path);
  const [folder = ''] = pathInTemp.split(sep);
  const isModel = MODEL_FOLDERS.some(modelFolder =>
    isInside(resolve(APP_USER_LOCAL_TEMP_PATH, modelFolder), path),
  );
  // For a file on a server, `pathInTemp` is its whole path, which begins with "\\".
  return (
    pathInTemp !== '' &&
    (isModel || !(PACKAGE_FOLDER_NAMES.has(normalizeName(folder)) || isWindowsAlias(folder)))
  );
}

/**
 * Whether courseware may also fill or empty the folder, or delete it with all that is in it. Among the student's
 * pictures that is allowed for single files only, because nobody has checked what an archive brings along or a folder
 * contains.
 */
export function isReplaceableLessonPath(pathOrAddress: unknown): boolean {
  if (!isWritableLessonFile(pathOrAddress)) return false;
  const path = pathOf(pathOrAddress as string);
  return (
    isInside(APP_USER_LOCAL_TEMP_PATH, path) || Boolean(statSync(path, { throwIfNoEntry: false })?.isFile())
  );
}

/** In lower case. Courseware may write into the folder "AI", in which it could pass for a package of any type. */
const IN_PACKAGE = new RegExp(`/${LECTURE}/(?!ai/)[\\w-]+/(\\d+)_[^/]+/.*`);
/** Can lead into another folder than the one that seems to be named. */
const ESCAPED_SLASH = /%(2f|5c)/;

/**
 * The name of the storage for pages of this folder: that of the package's type. Each lesson has copies of its packages,
 * in folders named by their digests, but what courseware has stored must be there in the next lesson.
 */
export const lessonStorageOf = (folder: string): string =>
  ESCAPED_SLASH.test(folder) ? folder : folder.replace(IN_PACKAGE, `/${LECTURE}/$1/`);

function pathOf(pathOrAddress: string): string {
  const address = pathOrAddress.replaceAll('\\', '/');
  return resolve(
    address.startsWith(`${qelliveprotocol}:`)
      ? protocolConvert._convert2filepath(address)
      : pathStrFormat(address),
  );
}

/**
 * Some code takes an address, or a name with "\", for a plain path. Tells whether ".." would then lead out of the
 * folder that the name seems to lie in.
 */
function leadsOutWhenReadAsPath(pathOrAddress: string): boolean {
  const forms = [pathOrAddress, pathOrAddress.replaceAll('\\', '/')];
  const [scheme] = /^[a-z][a-z\d+.-]+:/i.exec(pathOrAddress) ?? [];
  if (scheme) return forms.some(form => relative(resolve(scheme), resolve(form)).startsWith('..'));
  return !isWindows && pathOrAddress.includes('\\') && /(^|[\\/])\.\.([\\/]|$)/.test(pathOrAddress);
}

/**
 * A folder's name in lower case, without special characters. Some systems ignore letter case and take "ſ" for "s", and
 * the code that saves pictures leaves some characters out of folder names.
 */
function normalizeName(folder: string): string {
  return folder
    .normalize('NFKC')
    .replace(/[^\p{L}\p{N}]/gu, '')
    .toLowerCase();
}

const isHidden = (name: string): boolean => /^[^\p{L}\p{N}]*\./u.test(name);
