import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
import { fakeShell } from '../../../test/support/fake-shell';
import { localData } from '../../base/store/local-data';
import { addressMap } from '../../shell/network/address-map';
import { ILectureDownloadListStatus } from '../../vocabulary';
import type { FileParams } from '../../vocabulary/contracts/first-generation';
import { changeInOrder } from './file-changes';
import { busFileOperations, isolatedFileOperations } from './file-operations';
import { fileDelete, fileReader } from './file-primitives';
import { savePicture } from './pictures';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'files-'));
  return () => rmSync(folder, { recursive: true });
});

test('isolated pages write text as JSON, others write it unchanged; both get missing folders created', async () => {
  const [isolatedPath, busPath] = [join(folder, 'a/one'), join(folder, 'b/other')];
  expect(await isolatedFileOperations.writeFile({ path: isolatedPath, content: 'ab' })).toEqual({
    result: true,
    messgae: '',
  });
  expect(await busFileOperations.writeFile({ path: busPath, content: 'ab' })).toEqual({
    name: 'writeFile',
    data: { result: true, message: '' },
  });
  expect([isolatedPath, busPath].map(path => readFileSync(path, 'utf8'))).toEqual(['"ab"', 'ab']);
  expect(await isolatedFileOperations.readFile({ path: isolatedPath, config: {} })).toMatchObject({
    data: { content: 'ab' },
  });
  await isolatedFileOperations.createDir({ path: folder, config: { empty: true } } as FileParams);
  expect(await isolatedFileOperations.listDir({ path: folder, config: { fullPath: true } })).toEqual({
    name: 'listDir',
    data: [{ path: join(folder, 'a') }, { path: join(folder, 'b') }],
  });
  expect(await busFileOperations.listDir({ path: folder })).toMatchObject({
    data: [
      { name: 'a', type: 'dir', size: 4, path: './a' },
      { name: 'b', size: 2 },
    ],
  });
});

test.each<[keyof typeof isolatedFileOperations, unknown, unknown]>([
  [
    'readFile',
    { name: 'readFile', data: { status: 1, content: '', message: 'file path not exists' } },
    { name: 'readFile', data: { status: 1, content: '' } },
  ],
  ['listDir', { name: 'listDir', data: [] }, { name: 'listDir', data: [] }],
  ['exists', { result: false }, { name: 'exists', data: { result: false } }],
  ['setDir', { code: 500, name: 'setDir', data: {} }, { code: 500, name: 'setDir', data: {} }],
])('%s answers with a record if the path does not exist', async (method, isolatedAnswer, busAnswer) => {
  const params = { path: join(folder, 'none') };
  expect(await isolatedFileOperations[method](params)).toEqual(isolatedAnswer);
  expect(await busFileOperations[method](params)).toMatchObject(busAnswer as object);
});

test('an empty path, which would mean the folder the client runs in, deletes and shows nothing', async () => {
  for (const path of ['', undefined, null, 5]) {
    expect(await fileDelete(path as string)).toMatchObject({ result: false });
    expect(await busFileOperations.createDir({ path, config: { empty: true } } as FileParams)).toMatchObject({
      data: { result: false },
    });
    const params = { path } as FileParams;
    expect(await isolatedFileOperations.listDir(params)).toEqual({ name: 'listDir', data: [] });
    expect(await isolatedFileOperations.exists(params)).toEqual({ result: false });
  }
  expect(existsSync('package.json')).toBe(true);
});

test("a file's address and a path with backslashes are read like its path", async () => {
  const path = join(folder, '一 节.txt');
  await busFileOperations.writeFile({ path, content: 'text' });
  const address = pathToFileURL(path).href;
  for (const pathOrAddress of [address, addressMap.toEngine(address), path.replaceAll('/', '\\')]) {
    expect(await fileReader(pathOrAddress)).toEqual({ status: 0, message: '', content: 'text' });
  }
});

test('a page empties a folder, saves a picture there, reads and replaces it, without waiting for the answers', async () => {
  const { createDir, deleteFile, readFile } = isolatedFileOperations;
  const marks = join(folder, 'marks');
  const path = join(marks, '1.png');
  await createDir({ path: marks });
  await savePicture(btoa('old'), path);
  const [, , , answer] = await Promise.all([
    deleteFile({ path: marks }),
    createDir({ path: marks }),
    savePicture(btoa('new'), path),
    readFile({ path }),
    savePicture(btoa('newer'), path),
  ]);
  expect(answer).toMatchObject({ data: { content: 'new' } });
});

test('while one file is slow to save, pages go on with the others of its folder', async () => {
  void changeInOrder(join(folder, 'lesson.mp4'), () => new Promise(() => {}));
  expect(await busFileOperations.createDir({ path: folder })).toMatchObject({ data: { result: true } });
  expect(await busFileOperations.exists({ path: folder })).toMatchObject({ data: { result: 'dir' } });
  await savePicture(btoa('new'), join(folder, '1.png'));
});

test('a student who clicks twice before the dialog appears chooses once for both clicks', async () => {
  let dialogCount = 0;
  const showOpenDialog = async () => ({ filePaths: [`/chosen/${++dialogCount}`] });
  Object.assign(fakeShell.desktop, { showOpenDialog });
  const openDir = async () => (await busFileOperations.openDir({ path: folder })).data;
  expect(await Promise.all([openDir(), openDir()])).toEqual([{ path: '/chosen/1' }, { path: '/chosen/1' }]);
  expect(await openDir()).toEqual({ path: '/chosen/2' });
});

test('getLectureTotalCache lists the downloaded lessons of one student, with the data stored by pages', async () => {
  const lesson = { id: '7', type: 1, current: 3, extInfo: { name: '分数', id: 'older' } };
  localData.set('OFFLINE_CACHE_DATA', { u1: { 7: lesson } });
  expect(await isolatedFileOperations.getLectureTotalCache({ path: '', uid: 'u1' })).toMatchObject({
    code: 200,
    data: { fileList: [{ id: '7', name: '分数', current: 3, playProgress: 0 }] },
  });
  for (const uid of ['u2', '__proto__', undefined]) {
    expect(await isolatedFileOperations.getLectureTotalCache({ path: '', uid })).toMatchObject({
      data: { fileList: [] },
    });
  }
});

test.runIf(process.platform !== 'win32')('a silent drive leaves other files readable', async () => {
  // A pipe is as silent as such a drive, until something is written into it.
  const pipes = [1, 2, 3, 4].map(id => join(folder, `${id}.m3u8`));
  execFileSync('mkfifo', pipes);
  const lessons = pipes.map((path, id) => ({ id, status: ILectureDownloadListStatus.FINISH, path }));
  localData.set('OFFLINE_CACHE_DATA', { u1: { ...lessons } });
  // The student opens the list again and again.
  const pendingLists = pipes.map(() => isolatedFileOperations.getLectureTotalCache({ path: '', uid: 'u1' }));
  await readFile('package.json');
  for (const pipe of pipes) {
    await writeFile(pipe, '');
    rmSync(pipe);
  }
  for (const pendingList of pendingLists)
    expect(await pendingList).toMatchObject({ data: { fileList: lessons.map(({ id }) => ({ id })) } });
});

const { FINISH, ERROR, USERPAUSE } = ILectureDownloadListStatus;

test.each([
  ['finished', FINISH, ERROR],
  ['paused', USERPAUSE, USERPAUSE],
])(
  'a %s lesson is listed as finished until a segment of its film is missing',
  async (_, storedStatus, laterStatus) => {
    const path = join(folder, 'film.m3u8');
    writeFileSync(path, '#EXTM3U\n#EXTINF:5,\nseg-1.ts\n#EXTINF:5,\nseg-2.ts\n#EXT-X-ENDLIST\n');
    for (const name of ['seg-1.ts', 'seg-2.ts']) writeFileSync(join(folder, name), 'film');
    localData.set('OFFLINE_CACHE_DATA', { u1: { 7: { id: '7', status: storedStatus, path } } });
    const readStatus = async () => {
      const answer = await isolatedFileOperations.getLectureTotalCache({ path: '', uid: 'u1' });
      return (answer as { data: { fileList: { status: number }[] } }).data.fileList[0]!.status;
    };
    expect(await readStatus()).toBe(FINISH);
    rmSync(join(folder, 'seg-2.ts'));
    expect(await readStatus()).toBe(laterStatus);
  },
);
