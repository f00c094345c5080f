/**
 * Files and folders of the student's machine, as pages ask for them. Every operation returns a record, also when it
 * fails. Pages of the two kinds get the same work done, but some answers in another form.
 */

import { join } from 'node:path';
import { freeMegabytes } from '../../base/files/free-space';
import { filePathManager } from '../../base/files/page-folders';
import { FileManagerLog } from '../../base/log/logger';
import { pathStrFormat } from '../../base/tools/path-format';
import { APP_DESKTOP_PATH, getAllPathConfig } from '../../config';
import { readLessons } from '../../courseware/offline/lesson-store';
import { isLessonComplete } from '../../courseware/offline/playable-playlist';
import { removeLessons } from '../../home/downloads-for-pages';
import { desktop } from '../../shell';
import { type FILE_METHOD, ILectureDownloadListStatus, type OfflineLectureRecord } from '../../vocabulary';
import type { FileParams } from '../../vocabulary/contracts/first-generation';
import { dir, exists, fileDelete, fileReader, fileWriter, listDir, listNames } from './file-primitives';

type FileAnswer = Record<string, unknown>;
type FileOperations = Record<FILE_METHOD, (params: FileParams) => Promise<FileAnswer>>;

/** Resolves to {code: 200, name, data} with the result of `work`. After a failure: code 500, and `failureData` as data. */
async function answerWithCode(
  name: FILE_METHOD,
  failureData: unknown,
  work: () => unknown,
): Promise<FileAnswer> {
  try {
    return { code: 200, name, data: await work() };
  } catch (error) {
    FileManagerLog.error(`IpcFileManagerMain_${name}_{error: ${error}}`);
    return { code: 500, name, data: failureData };
  }
}

/** Answered alike to all pages. */
const commonOperations = {
  setDir: async ({ type, path, create }) =>
    type && path
      ? { ...(await filePathManager.setPath(type, path, { create })) }
      : { code: 500, name: 'setDir', data: {} },
  checkDiskSpace: ({ path }) =>
    answerWithCode('checkDiskSpace', { freeSpace: 0 }, async () => ({
      freeSpace: await freeMegabytes(path),
    })),
  getLectureTotalCache: ({ uid }) =>
    answerWithCode('getLectureTotalCache', {}, async () => ({ fileList: await downloadedLessonsOf(uid) })),
  removeLecture: ({ uid, fileList }) =>
    answerWithCode('removeLecture', {}, () => removeLessons(String(uid), fileList ?? [])),
} satisfies Partial<FileOperations>;

const createOpenDir =
  (title: string): FileOperations['openDir'] =>
  ({ path }) =>
    answerWithCode('openDir', { path }, async () => ({ path: (await chooseFolder(title, path)) ?? path }));

export const isolatedFileOperations: FileOperations = {
  ...commonOperations,
  openDir: createOpenDir('选择一个文件夹'),
  getDir: async ({ type = '' }) => {
    const { code, name, data } = await filePathManager.getPath(type);
    return { code, name, data: code === 200 ? data : { path: null } };
  },
  getPcPathConfig: () => answerWithCode('getPcPathConfig', { path: null }, getAllPathConfig),
  createDir: async params => ({
    code: 200,
    name: 'createDir',
    // Without the option "empty", because an existing folder stays as it is. A file of this name counts as one.
    data:
      (await dir(params.path, { mode: params.config?.mode })).result ||
      Boolean((await exists(params.path)).result),
    options: params,
  }),
  readFile: async ({ path, config }) => ({ name: 'readFile', data: await readContent(path, config) }),
  // The misspelled key is the one that pages read.
  writeFile: async ({ path, content, config }) => {
    const { result } = await fileWriter(path, JSON.stringify(content), config);
    return result ? { result, messgae: '' } : { result, message: 'write file error' };
  },
  deleteFile: async ({ path }) => ({ path, result: (await fileDelete(path)).result }),
  exists: async ({ path, config }) => ({ result: Boolean((await exists(path, config)).result) }),
  listDir: async ({ path, config }) => ({
    name: 'listDir',
    data: (await listNames(path)).map(name => ({ path: config?.fullPath ? join(path, name) : name })),
  }),
};

export const busFileOperations: FileOperations = {
  ...commonOperations,
  openDir: createOpenDir('请选择一个文件夹'),
  getDir: async ({ type = '' }) => ({ ...(await filePathManager.getPath(type)) }),
  getPcPathConfig: async () => ({ name: 'getPcPathConfig', data: getAllPathConfig() }),
  createDir: async ({ path, config }) => ({ name: 'createDir', data: await dir(path, config) }),
  readFile: async ({ path, config }) => ({ name: 'readFile', data: await fileReader(path, config) }),
  writeFile: async ({ path, content, config }) => ({
    name: 'writeFile',
    data: await fileWriter(path, content as string | Uint8Array, config),
  }),
  deleteFile: async ({ path }) => ({ name: 'deleteFile', data: await fileDelete(path) }),
  exists: async ({ path, config }) => ({ name: 'exists', data: await exists(path, config) }),
  listDir: async ({ path, config }) => ({ name: 'listDir', data: await listDir(path, config) }),
};

/** Read options that name no encoding ask for the parsed content of a JSON file. */
async function readContent(path: string, config: FileParams['config']): Promise<FileAnswer> {
  const { status, content, message: failure } = await fileReader(path, config);
  try {
    if (status === 0)
      return { status, content: config && !config.encoding ? JSON.parse(content) : content, message: '' };
  } catch {
    // Answered below, like a file that cannot be read.
  }
  // The file may be there by now, if the page saves it after this call.
  const isMissing = !path || /^(ENOENT|ENOTDIR)/.test(failure);
  return { status: 1, content: '', message: isMissing ? 'file path not exists' : 'read file error' };
}

/** The choices that are under way, by the folder that the page has named. */
const pendingChoices = new Map<string, Promise<string | undefined>>();

/**
 * A student may click again before the dialog appears. Both clicks get the chosen folder, because pages without isolation
 * take the first answer for both.
 */
function chooseFolder(title: string, path: string): Promise<string | undefined> {
  const pendingChoice =
    pendingChoices.get(path) ?? showFolderDialog(title, path).finally(() => pendingChoices.delete(path));
  pendingChoices.set(path, pendingChoice);
  return pendingChoice;
}

async function showFolderDialog(title: string, path: string): Promise<string | undefined> {
  const isThere = path && (await exists(path)).result;
  const { filePaths } = await desktop.showOpenDialog(null, {
    title,
    buttonLabel: '确认',
    defaultPath: isThere ? pathStrFormat(path) : APP_DESKTOP_PATH,
    properties: ['openDirectory'],
  });
  return filePaths[0];
}

/** The student's downloaded lessons. Each record has the service's data, overridden by what the client knows. */
function downloadedLessonsOf(uid: unknown): Promise<FileAnswer[]> {
  const lessons = Object.values(readLessons(uid));
  return Promise.all(
    lessons.map(async lesson => {
      const { extInfo, current, playProgress = 0, id, type, url, total, path } = lesson;
      const status = await statusOf(lesson);
      return { ...extInfo, current, playProgress, id, type, url, total, status, path };
    }),
  );
}

/**
 * A finished lesson that has lost files since counts as failed, so that the missing files can be fetched again. One that
 * still has all its files is finished, even if another download of it was paused or has failed.
 */
async function statusOf({ status, path }: OfflineLectureRecord): Promise<ILectureDownloadListStatus> {
  const { ING, PENDING, FINISH, ERROR } = ILectureDownloadListStatus;
  if (status === ING || status === PENDING) return status;
  if (await isLessonComplete(path)) return FINISH;
  return status === FINISH ? ERROR : status;
}
