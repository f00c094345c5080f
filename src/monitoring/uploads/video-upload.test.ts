import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { peer, storedFiles } from '../../../service/peers/monitoring';
import { Service } from '../../../service/server';
import { endpoints } from '../../config';
import type { Page } from '../../shell/types';
import { tasks } from '../child';
import { BlobURLQueue, saveFile, uploadBuffer, VIDEO_CONFIG } from './video-upload';

vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));

const recording = await readFile(new URL('fixtures/recording.webm', import.meta.url));
const credentials = {
  tmpSecretId: 'stand-in-id',
  tmpSecretKey: 'stand-in-secret',
  sessionToken: 'stand-in-session',
};
const uploadParams = { ...credentials, Bucket: 'videos-7', Region: 'here' };

let service: Service;
let folder: string;

beforeAll(async () => {
  service = await new Service([peer]).start();
  endpoints.storage = `${service.origin}/{bucket}/{region}`;
});
afterAll(() => service.close());

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'videos-'));
  storedFiles.clear();
  return () => rm(folder, { recursive: true });
});

test('a recording is converted to MP4, uploaded, and deleted from the disk', async () => {
  const { localPath, uploadFile } = await saveFile(recording, 'a/b/webm-lesson.webm', folder, tasks.remux);
  expect(uploadFile).toBe('webm-lesson.mp4');
  expect((await readFile(localPath)).subarray(4, 8).toString()).toBe('ftyp');
  expect(await uploadBuffer(uploadParams, localPath, uploadFile)).toEqual({ errNo: 0, result: true });
  expect([...storedFiles.keys()]).toEqual(['/videos-7/here/webm-lesson.mp4']);
  expect(await readdir(folder)).toEqual([]);
});

test.each([
  ['../../up.webm', 'up.webm'],
  ['C:\\Windows\\x.webm', 'x.webm'],
  ['folder.webm/../c.webm', 'c.webm'],
  ['..', undefined],
  ['/etc/passwd', undefined],
  ['', undefined],
])('a recording that a page names %j is saved as %j', async (requestedName, savedName) => {
  const { uploadFile } = await saveFile(recording, requestedName, folder, async () => {});
  expect(uploadFile).toBe(savedName?.replace('webm', 'mp4') ?? '');
  expect(await readdir(folder)).toEqual(savedName ? [expect.stringMatching(`^[0-9a-f]+-${savedName}$`)] : []);
});

test('a recording that is refused or too large stays on the disk', async () => {
  const file = join(folder, 'x.mp4');
  await writeFile(file, 'video');
  expect(await uploadBuffer({ ...uploadParams, tmpSecretKey: 'wrong' }, file, 'x.mp4')).toEqual({
    errNo: 1,
    result: false,
  });
  await truncate(file, VIDEO_CONFIG.MAX_SIZE + 1);
  expect(await uploadBuffer(uploadParams, file, 'x.mp4')).toEqual({ errNo: 1, result: false });
  expect(existsSync(file)).toBe(true);
  await truncate(file, VIDEO_CONFIG.MAX_SIZE);
  expect(await uploadBuffer(uploadParams, file, 'x.mp4')).toEqual({ errNo: 0, result: true });
});

test('a recording that could not be uploaded stays, however old it is', async () => {
  const file = join(folder, 'old.webm');
  await writeFile(file, 'video');
  await utimes(file, 0, 0);
  await saveFile(recording, 'new.webm', folder, async () => {});
  expect(await readdir(folder)).toHaveLength(2);
});

test('recordings of the same name are kept, and one whose upload is repeated leaves no copy', async () => {
  const save = (text: string) => saveFile(Buffer.from(text), `${text}/answer.webm`, folder, async () => {});
  const savedVideos = await Promise.all(['lesson-1', 'lesson-2', 'lesson-2'].map(save));
  expect(new Set(savedVideos.map(({ uploadFile }) => uploadFile))).toEqual(new Set(['answer.mp4']));
  expect(await readdir(folder)).toHaveLength(2);
});

test('two requests at once each get the recording of their own address', async () => {
  const queue = new BlobURLQueue();
  const readBlob = async (script: string) => Buffer.from(/blob:\w+/.exec(script)![0]).toString('base64');
  const page = { executeJavaScript: readBlob } as unknown as Page;
  const processUrl = (url: string) => {
    queue.add(url);
    return queue.processTask({ currentWindow: { page } });
  };
  const answers = await Promise.all([processUrl('blob:one'), processUrl('blob:two')]);
  expect(answers.map(String)).toEqual(['blob:one', 'blob:two']);
  expect(await queue.processTask({ currentWindow: { page } })).toBeUndefined();
});
