import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { peer as lessonPeer } from '../../../service/peers/downloaded-lessons';
import {
  addPackageFile,
  packageFiles,
  peer as packagePeer,
  setFaults,
} from '../../../service/peers/package-files';
import { Service } from '../../../service/server';
import { fakeShell } from '../../../test/support/fake-shell';
import { downloadEvent } from '../../base/events/event-bus';
import { localData } from '../../base/store/local-data';
import { appState } from '../../base/store/state-hub';
import { StoreDocument } from '../../base/store/store-document';
import { runtimeConfig } from '../../config';
import { bandwidth } from '../../downloads/bandwidth';
import { heavyWork } from '../../downloads/heavy-work';
import { chooseInstallerPath, installerByPage } from '../../downloads/installer-place';
import {
  LocalDataKey,
  type OfflineJobResponse,
  type OfflineLectureRecord,
  type OfflineLectureRequest,
} from '../../vocabulary';
import { DownloadedLessons } from './downloaded-lessons';
import {
  makeVideoPathByData,
  removeOffLineLectureFiles,
  scanLocalOffLineFile,
  storePlayProgress,
} from './lesson-store';
import { offlinePaths } from './offline-paths';
import { compatibleSanLiveFiles } from './old-lessons';
import { createTempM3U8File } from './playable-playlist';
import { getM3U8FileNameFromURL, getTsList, segmentNameOf } from './playlists';

vi.mock('../../downloads/heavy-work', async () => {
  const { createTestProcess } = await import('../../downloads/testing');
  return { heavyWork: createTestProcess() };
});
const freeMegabytes = vi.hoisted(() => vi.fn(async () => 10_000));
vi.mock('../../base/files/free-space', async original => ({ ...(await original<object>()), freeMegabytes }));
const exists = vi.hoisted(() => vi.fn<(path: string) => Promise<boolean>>());
vi.mock('../../base/files/file-system', async original => {
  const realModule = await original<typeof import('../../base/files/file-system')>();
  return { ...realModule, exists: exists.mockImplementation(realModule.exists) };
});
// A connection that breaks off is a failure only while there is a network.
vi.mock('../../shell/tools/in-network', () => ({ isInNetwork: () => true }));

/** The numbers that are stored, and that pages get. */
const [ING, PENDING, STOP, ERROR, USERPAUSE, FINISH] = [1, 2, 3, 4, 5, 6] as const;
const [SUCCESS, UserPause, ProgramError, Failed, DISKError] = [200, 201, 202, 203, 204] as const;

const service = new Service([lessonPeer, packagePeer]);
const root = mkdtempSync(join(tmpdir(), 'downloaded-lessons-'));
const store = new StoreDocument({});

beforeAll(async () => {
  await service.start();
  vi.spyOn(localData, 'get').mockImplementation(key => store.get(key));
  vi.spyOn(localData, 'set').mockImplementation((key, value) => store.set(key, value));
  vi.spyOn(offlinePaths, 'getOfflineDataPath').mockReturnValue(root);
  vi.spyOn(offlinePaths, 'getOfflinePlayM3U8FilePath').mockReturnValue(join(root, 'played'));
});
afterAll(async () => {
  heavyWork.end();
  await service.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});
beforeEach(() => {
  setFaults({});
  service.requests.length = 0;
  store.set(LocalDataKey.OFFLINE_TRANSFER_DONE, 1);
});

type Message = { data: { subEvent: string; data: Record<string, unknown> } };

function createManager() {
  const messages: Message[] = [];
  const send = (_channel: string, message: unknown) => void messages.push(message as Message);
  const reports: unknown[] = [];
  const downloads = new DownloadedLessons({
    send,
    shouldRetryFailed: () => 0,
    whenFoldersKnown: async () => {},
    report: async figures => void reports.push(figures),
  });
  const waitForMessage = (id: string, subEvent = 'doneCallback') =>
    vi.waitFor(
      () => {
        const message = messages.findLast(({ data }) => data.subEvent === subEvent && data.data.id === id);
        expect(message).toBeDefined();
        return message!.data.data;
      },
      { timeout: 15_000 },
    );
  return { downloads, messages, reports, waitForMessage };
}

const lessonRequest = (id: string, changes: Partial<OfflineLectureRequest> = {}): OfflineLectureRequest => ({
  id,
  type: 2,
  url: `${service.origin}/films/8106.m3u8`,
  rust: 0,
  extInfo: { uid: 7, lessonId: 8106, fileSize: 100 },
  ...changes,
});
const folderOf = (id: string) => makeVideoPathByData(7, id);
const storedLesson = (id: string) =>
  (store.get(LocalDataKey.OFFLINE_CACHE_DATA) as Record<string, Record<string, OfflineLectureRecord>>)['7']![
    id
  ]!;
const countSegmentRequests = () => service.requests.filter(({ path }) => path.endsWith('.ts')).length;

test('a downloaded lesson is complete and can be played, and only its missing segments are fetched again', async () => {
  const { downloads, reports, waitForMessage } = createManager();
  await downloads.startDownload(lessonRequest('a'));
  expect(await waitForMessage('a')).toMatchObject({ code: SUCCESS, errmsg: '下载完成' });
  // The student wanted to pause it, and was too late.
  await downloads.stopDownload({ id: 'a' });
  expect(storedLesson('a')).toMatchObject({ status: FINISH, current: storedLesson('a').total });
  const playedPlaylist = readFileSync(await createTempM3U8File(storedLesson('a').path!), 'utf8');
  const names = playedPlaylist.split('\n').filter(line => line.endsWith('.ts'));
  expect(names).toHaveLength(7);
  expect(names.every(name => existsSync(name))).toBe(true);
  await vi.waitFor(() => expect(reports).toMatchObject([{ downloadType: 'node', threadNum: 2 }]));

  const playlist = readFileSync(storedLesson('a').path!, 'utf8');
  rmSync(join(folderOf('a'), 'seg-2.ts'));
  setFaults({ 'seg-2.ts': { status: 404 } });
  await downloads.startDownload(lessonRequest('a'));
  await vi.waitFor(() => expect(storedLesson('a').status).toBe(ERROR), 15_000);
  expect(readFileSync(storedLesson('a').path!, 'utf8')).toBe(playlist);
  setFaults({});
  service.requests.length = 0;
  await downloads.startDownload(lessonRequest('a'));
  await vi.waitFor(() => expect(existsSync(join(folderOf('a'), 'seg-2.ts'))).toBe(true));
  expect(countSegmentRequests()).toBe(1);
});

test.each([
  ['a missing segment', { 'seg-3.ts': { status: 404 } }, Failed],
  ['a connection that breaks off', { 'seg-5.ts': { cutAfter: 1000 } }, Failed],
  ['a sign-in page in place of a segment', { 'seg-4.ts': { notZip: true } }, Failed],
  ['an error message in place of a segment', { 'seg-1.ts': { error: true } }, Failed],
  ['a truncated segment', { 'seg-2.ts': { piece: 1000 } }, Failed],
])("%s makes a lesson's download fail, and the next start completes it", async (_name, faults, code) => {
  const { downloads, waitForMessage } = createManager();
  const id = `lost${Object.keys(faults)[0]!.replace('.ts', '')}`;
  setFaults(faults);
  await downloads.startDownload(lessonRequest(id));
  expect(await waitForMessage(id)).toMatchObject({ code, type: 'done' });
  const files = readdirSync(folderOf(id));
  expect(files.filter(name => name.endsWith('.part') || name.endsWith('.m3u8'))).toEqual([]);
  setFaults({});
  await downloads.startDownload(lessonRequest(id));
  await vi.waitFor(() => expect(storedLesson(id).status).toBe(FINISH), 15_000);
});

test('all recordings of a lesson that was held in several rooms are downloaded and can be played', async () => {
  const { downloads, waitForMessage } = createManager();
  const recordingOf = (lessonId: number) => ({
    liveRoomId: lessonId,
    url: `${service.origin}/films/${lessonId}.m3u8`,
  });
  const extInfo = { uid: 7, files: [recordingOf(8106), recordingOf(8107)] };
  await downloads.startDownload(lessonRequest('rooms', { extInfo }));
  expect(await waitForMessage('rooms')).toMatchObject({ code: SUCCESS });
  const paths = storedLesson('rooms').extInfo.files!.map(({ path }) => String(path));
  expect(paths[0]).toBe(storedLesson('rooms').path);
  for (const path of paths) {
    const playedPlaylist = readFileSync(await createTempM3U8File(path), 'utf8');
    const names = playedPlaylist.split('\n').filter(line => line.endsWith('.ts'));
    expect(names.filter(name => existsSync(name))).toHaveLength(7);
  }
  expect(new Set(paths).size).toBe(2);
});

test('a lesson gets its theme even if the package has another digest than the service names', async () => {
  const { downloads, waitForMessage } = createManager();
  const url = `${service.origin}/package-files/film-theme.zip`;
  const themeConfigData = { sourceType: 11, digest: 'theme-of-8106', url };
  await downloads.startDownload(lessonRequest('themed', { extInfo: { uid: 7, themeConfigData } }));
  expect(await waitForMessage('themed')).toMatchObject({ code: SUCCESS });
  expect(readdirSync(storedLesson('themed').extInfo.themeConfig!.path)).toEqual(['config.json']);
});

test('each step of a lesson’s download is announced on the bus', async () => {
  const responses: OfflineJobResponse[] = [];
  const listener = (response: OfflineJobResponse) => void responses.push(response);
  downloadEvent.on('OFF_JOB_RESPONSE', listener);
  const { downloads, waitForMessage } = createManager();
  const request = lessonRequest('steps', { extInfo: { uid: 7, uiConfigData: { digest: 'none' } } });
  await downloads.startDownload(request);
  const { path, total } = await waitForMessage('steps');
  setFaults({ 'seg-2.ts': { status: 404 } });
  await downloads.startDownload({ ...request, id: 'failed' });
  await waitForMessage('failed');
  downloadEvent.off('OFF_JOB_RESPONSE', listener);

  const steps = responses.filter(({ id }) => id === 'steps');
  expect(new Set(steps.map(({ event }) => event))).toEqual(new Set(['uiConfig', 'progress', 'end']));
  expect(steps.at(-1)).toMatchObject({
    event: 'end',
    eventData: { code: SUCCESS, path, total },
    origin: request,
  });
  expect(responses.at(-1)).toMatchObject({ id: 'failed', event: 'error', eventData: { code: Failed } });
});

test('segments with the same file name are all downloaded, and played in their order', async () => {
  const { downloads, waitForMessage } = createManager();
  const readSegment = (name: string) => readFileSync(join(folderOf('a'), name));
  const names = ['seg-0.ts', 'seg-1.ts', 'seg-2.ts'];
  const sameNamedUrls = names.map((_, part) => `${service.origin}/package-files/same.ts?part=${part}`);
  const lines = [...sameNamedUrls, `${service.origin}/package-files/SAME.ts`, sameNamedUrls[0]];
  packageFiles.files.set('same.ts', readSegment(names[0]!));
  packageFiles.files.set('SAME.ts', readSegment(names[1]!));
  const { path } = addPackageFile('same.m3u8', Buffer.from(`#EXTM3U\n${lines.join('\n')}\n#EXT-X-ENDLIST`));
  await downloads.startDownload(lessonRequest('same', { url: service.origin + path }));
  expect(await waitForMessage('same')).toMatchObject({ code: SUCCESS });
  expect(countSegmentRequests()).toBe(4);
  const playedLines = readFileSync(await createTempM3U8File(storedLesson('same').path!), 'utf8')
    .split('\n')
    .slice(1, -1);
  expect(playedLines.map(file => basename(file))).toEqual([
    'same.ts',
    '1-same.ts',
    '2-same.ts',
    '3-SAME.ts',
    'same.ts',
  ]);
  expect(readFileSync(playedLines[3]!).equals(readSegment(names[1]!))).toBe(true);
});

test('a lesson whose download has waited for a class is not reported as a slow one', async () => {
  const { downloads, reports, waitForMessage } = createManager();
  setFaults({ '*': { speed: 60_000 } });
  await downloads.startDownload(lessonRequest('interrupted'));
  await waitForMessage('interrupted', 'progressCallback');
  bandwidth.reserve();
  bandwidth.release();
  setFaults({});
  expect(await waitForMessage('interrupted')).toMatchObject({ code: SUCCESS });
  expect(reports).toEqual([]);
});

test('a playlist without segments is reported as an error', async () => {
  const { downloads, waitForMessage } = createManager();
  const { path } = addPackageFile('empty.m3u8', Buffer.from('#EXTM3U\n#EXT-X-ENDLIST\n'));
  await downloads.startDownload(lessonRequest('empty', { url: service.origin + path }));
  expect(await waitForMessage('empty')).toMatchObject({ code: ProgramError, errmsg: '解密m3u8文件出错!' });
});

test('pausing a lesson reports the pause but no end, and the next lesson in the queue starts', async () => {
  const { downloads, messages, waitForMessage } = createManager();
  setFaults({ '*': { speed: 20_000 } });
  await downloads.startDownload(lessonRequest('paused'));
  await downloads.startDownload(lessonRequest('waiting'));
  await downloads.startDownload(lessonRequest('next'));
  await waitForMessage('paused', 'progressCallback');
  await downloads.stopDownload({ id: 'waiting' });
  await downloads.stopDownload({ id: 'paused' });
  setFaults({});
  await waitForMessage('paused', 'stopCallback');
  expect(await waitForMessage('waiting')).toMatchObject({ code: UserPause, errmsg: '用户主动停止下载' });
  expect(await waitForMessage('next')).toMatchObject({ code: SUCCESS });
  await waitForMessage('next', 'progressCallback');
  const doneMessages = messages.filter(
    ({ data }) => data.subEvent === 'doneCallback' && data.data.id === 'paused',
  );
  expect(doneMessages).toEqual([]);
});

test('a lesson that is paused and continued in the queue is downloaded once, and its status is stored', async () => {
  const { downloads, waitForMessage } = createManager();
  setFaults({ '*': { speed: 100_000 } });
  await downloads.startDownload(lessonRequest('first'));
  await waitForMessage('first', 'progressCallback');
  await downloads.startDownload(lessonRequest('first'));
  await downloads.startDownload(lessonRequest('twice'));
  await downloads.stopDownload({ id: 'twice' });
  expect([storedLesson('first').status, storedLesson('twice').status]).toEqual([ING, USERPAUSE]);
  await downloads.startDownload(lessonRequest('twice'));
  await downloads.startDownload(lessonRequest('last'));
  setFaults({});
  await waitForMessage('last');
  expect(storedLesson('twice').status).toBe(FINISH);
  expect(service.requests.filter(({ path }) => path.endsWith('.m3u8'))).toHaveLength(3);
});

test('a lesson without extInfo reports a full disk, and the next lesson is still downloaded', async () => {
  const { downloads, waitForMessage } = createManager();
  const bareRequest = { ...lessonRequest('bare'), extInfo: undefined } as unknown as OfflineLectureRequest;
  freeMegabytes.mockResolvedValueOnce(0);
  await downloads.startDownload(bareRequest);
  expect(await waitForMessage('bare')).toMatchObject({ code: DISKError });
  await downloads.startDownload(lessonRequest('after'));
  expect(await waitForMessage('after')).toMatchObject({ code: SUCCESS });
});

test('a lesson for which the page names no student belongs to the one who is signed in', async () => {
  const { downloads, waitForMessage } = createManager();
  const getState = vi.spyOn(appState, 'getState').mockReturnValue(7);
  const unnamedRequest = {
    ...lessonRequest('unnamed'),
    extInfo: { lessonId: 8106 },
  } as unknown as OfflineLectureRequest;
  freeMegabytes.mockResolvedValueOnce(0);
  await downloads.startDownload(unnamedRequest);
  await waitForMessage('unnamed');
  getState.mockRestore();
  expect(storedLesson('unnamed').extInfo).toEqual({ uid: 7, lessonId: 8106 });
});

test('a full disk is reported as such, and the download works as soon as there is space', async () => {
  const { downloads, waitForMessage } = createManager();
  freeMegabytes.mockResolvedValueOnce(0);
  await downloads.startDownload(lessonRequest('large'));
  expect(await waitForMessage('large')).toMatchObject({ code: DISKError });
  await downloads.startDownload(lessonRequest('large'));
  await vi.waitFor(() => expect(storedLesson('large').status).toBe(FINISH), 15_000);
});

test('a lesson that is deleted right after its pause stays deleted', async () => {
  const { downloads, messages, waitForMessage } = createManager();
  setFaults({ '*': { speed: 20_000 } });
  await downloads.startDownload(lessonRequest('unwanted'));
  const progressMessages = () => messages.filter(({ data }) => data.subEvent === 'progressCallback');
  await vi.waitFor(() => expect(progressMessages().length).toBeGreaterThan(1), 15_000);
  await downloads.stopDownload({ id: 'unwanted' });
  await removeOffLineLectureFiles('7', ['unwanted']);
  await downloads.stopDownload({ id: 'unwanted' });
  await waitForMessage('unwanted', 'stopCallback');
  expect(storedLesson('unwanted')).toBeUndefined();
});

test('lessons that are deleted while they are downloaded or queued stay deleted', async () => {
  const { downloads, waitForMessage } = createManager();
  setFaults({ '*': { speed: 20_000 } });
  for (const id of ['coming', 'queued', 'kept']) await downloads.startDownload(lessonRequest(id));
  await waitForMessage('coming', 'progressCallback');
  expect(await downloads.remove('7', ['coming', 'queued'])).toEqual(['coming', 'queued']);
  setFaults({});
  expect(await waitForMessage('kept')).toMatchObject({ code: SUCCESS });
  expect([storedLesson('coming'), storedLesson('queued')]).toEqual([undefined, undefined]);
  expect([folderOf('coming'), folderOf('queued')].filter(folder => existsSync(folder))).toEqual([]);
});

test('the next download of a deleted lesson starts from the beginning', async () => {
  const { downloads, waitForMessage } = createManager();
  await downloads.startDownload(lessonRequest('again'));
  await waitForMessage('again');
  await removeOffLineLectureFiles('7', ['again']);
  setFaults({ '*': { status: 404 } });
  await downloads.startDownload(lessonRequest('again'));
  await vi.waitFor(() => expect(storedLesson('again')).toMatchObject({ status: ERROR, current: 0 }), 15_000);
});

test('a lesson stays in the list when the student chooses another folder, and can still be deleted', async () => {
  const formerFolder = join(root, 'former/video/7_moved');
  mkdirSync(formerFolder, { recursive: true });
  writeFileSync(join(formerFolder, '1.m3u8'), 'film');
  const moved = { ...lessonRequest('moved'), status: FINISH, path: join(formerFolder, '1.m3u8') };
  store.set(LocalDataKey.OFFLINE_CACHE_DATA, { 7: { moved } });
  await scanLocalOffLineFile(7);
  expect(storedLesson('moved')).toBeDefined();
  await removeOffLineLectureFiles('7', ['moved']);
  expect(existsSync(formerFolder)).toBe(false);
});

test('a half-downloaded lesson moves into the newly chosen folder, and only the rest is downloaded', async () => {
  const { downloads, waitForMessage } = createManager();
  setFaults({ '*': { speed: 60_000 } });
  await downloads.startDownload(lessonRequest('half'));
  const formerFolder = folderOf('half');
  const listSegments = () => readdirSync(formerFolder).filter(name => name.endsWith('.ts'));
  await vi.waitFor(() => expect(listSegments().length).toBeGreaterThan(2), 15_000);
  await downloads.stopDownload({ id: 'half' });
  await waitForMessage('half', 'stopCallback');
  const missingCount = 7 - listSegments().length;
  const getDataPath = vi.spyOn(offlinePaths, 'getOfflineDataPath').mockReturnValue(join(root, 'next'));
  mkdirSync(offlinePaths.getOfflineVideoPath(), { recursive: true });
  await scanLocalOffLineFile(7);
  expect(storedLesson('half').status).toBe(USERPAUSE);
  setFaults({});
  service.requests.length = 0;
  await downloads.startDownload(lessonRequest('half'));
  expect(await waitForMessage('half')).toMatchObject({ code: SUCCESS });
  getDataPath.mockReturnValue(root);
  expect([countSegmentRequests(), existsSync(formerFolder)]).toEqual([missingCount, false]);
});

test.each(['deleted', 'whole'])('parts left on another drive are removed when a lesson is %s', async end => {
  const { downloads, messages, waitForMessage } = createManager();
  const startAndPause = async () => {
    messages.length = 0;
    setFaults({ '*': { speed: 60_000 } });
    await downloads.startDownload(lessonRequest(end));
    await waitForMessage(end, 'progressCallback');
    await downloads.stopDownload({ id: end });
    await waitForMessage(end, 'stopCallback');
  };
  await startAndPause();
  const formerFolder = folderOf(end);
  const getDataPath = vi.spyOn(offlinePaths, 'getOfflineDataPath').mockReturnValue(join(root, 'next'));
  // A folder that isn't empty can't be replaced by a rename. So the rename fails, as it would to another drive.
  mkdirSync(join(folderOf(end), 'begun'), { recursive: true });
  await startAndPause();
  setFaults({});
  if (end === 'deleted') await downloads.remove('7', [end]);
  else await downloads.startDownload(lessonRequest(end));
  await vi.waitFor(() => expect(existsSync(formerFolder)).toBe(false), 10_000);
  expect(existsSync(folderOf(end))).toBe(end === 'whole');
  getDataPath.mockReturnValue(root);
});

test('deleting a failed lesson removes its files also from a folder that was chosen before', async () => {
  const { downloads, waitForMessage } = createManager();
  setFaults({ '*': { status: 404 } });
  await downloads.startDownload(lessonRequest('never'));
  expect(await waitForMessage('never')).toMatchObject({ code: Failed });
  const formerFolder = folderOf('never');
  const getDataPath = vi.spyOn(offlinePaths, 'getOfflineDataPath').mockReturnValue(join(root, 'next'));
  expect([existsSync(formerFolder), await downloads.remove('7', ['never'])]).toEqual([true, ['never']]);
  getDataPath.mockReturnValue(root);
  expect(existsSync(formerFolder)).toBe(false);
});

test('a second student who pauses the same lesson does not stop the download of the first', async () => {
  const { downloads, messages, waitForMessage } = createManager();
  setFaults({ '*': { speed: 100_000 } });
  await downloads.startDownload(lessonRequest('shared'));
  await waitForMessage('shared', 'progressCallback');
  const getState = vi.spyOn(appState, 'getState').mockReturnValue(8);
  await downloads.startDownload(lessonRequest('shared', { extInfo: { uid: 8, lessonId: 8106 } }));
  await downloads.stopDownload({ id: 'shared' });
  messages.length = 0;
  setFaults({});
  await vi.waitFor(() => expect(storedLesson('shared').status).toBe(FINISH), 15_000);
  getState.mockRestore();
  expect(messages.filter(({ data }) => data.data.code === SUCCESS)).toEqual([]);
});

test('a lesson id that leads out of the folder is refused, and nothing outside is touched', async () => {
  const { downloads, waitForMessage } = createManager();
  await downloads.startDownload(lessonRequest('../../outside'));
  expect(await waitForMessage('../../outside')).toMatchObject({ code: ProgramError });
  expect(existsSync(join(root, '../outside'))).toBe(false);
  expect(await removeOffLineLectureFiles('7', ['a', '../../etc'])).toEqual(['a']);
  expect(existsSync(folderOf('a'))).toBe(false);
});

test('notes are saved in the folder that the student picks, and only one download runs at a time', async () => {
  const showErrorBox = vi.fn(async () => {});
  const showOpenDialog = vi.fn(async () => ({ canceled: false, filePaths: [root] }));
  const [has, showItemInFolder] = [vi.fn(() => true), vi.fn()];
  Object.assign(fakeShell.desktop, { showErrorBox, showOpenDialog, has, showItemInFolder });
  const { downloads, messages } = createManager();
  const notes = { url: `${service.origin}/films/8106-notes.txt`, name: '../第1课: 周长.txt', _nid: '5' };
  // A double click, then another click during the download.
  await Promise.all([downloads.downloadNotes(notes), downloads.downloadNotes(notes)]);
  await downloads.downloadNotes(notes);
  expect(showErrorBox.mock.calls).toEqual([['课件下载', '当前正在下载课件中，请稍后再试']]);
  const filePath = join(root, '.._第1课_ 周长.txt');
  await vi.waitFor(() =>
    expect(messages.at(-1)!.data).toMatchObject({
      subEvent: 'doneCallback',
      data: { code: SUCCESS, _nid: '5', filePath, type: 'done' },
    }),
  );
  expect(existsSync(filePath)).toBe(true);

  showOpenDialog.mockResolvedValueOnce({ canceled: true, filePaths: [] });
  await downloads.downloadNotes(notes);
  expect(showErrorBox).toHaveBeenLastCalledWith('课件下载', '未找到存储文件夹，请重新选择尝试下载！');

  has.mockReturnValueOnce(false);
  await downloads.downloadNotes(notes);
  const notesPath = join(offlinePaths.getOfflineNotesPath(), basename(filePath));
  await vi.waitFor(() => expect(showItemInFolder).toHaveBeenCalledWith(notesPath));
});

test.each([
  ['arrives, though its connection breaks off', 'http://service', SUCCESS],
  ['is refused over http if the service uses https', 'https://service', Failed],
])('an installer that a page requests %s', async (_, appHost, code) => {
  vi.spyOn(runtimeConfig, 'appHost', 'get').mockReturnValueOnce(appHost);
  const { downloads, waitForMessage } = createManager();
  const id = `setup${code}`;
  const url = service.origin + addPackageFile('setup.exe', Buffer.alloc(1000)).path;
  setFaults({ 'setup.exe': { cutAfter: 600 } });
  await downloads.startDownload(lessonRequest(id, { type: 0, url, path: chooseInstallerPath() }));
  expect(await waitForMessage(id)).toMatchObject({ code });
  expect(installerByPage.url).toBe(url);
});

test('a single file that its page stops leaves nothing on the disk, and arrives when it is requested again', async () => {
  const { downloads, waitForMessage } = createManager();
  const folder = mkdtempSync(join(root, 'single-'));
  const url = service.origin + addPackageFile('exercises.pdf', Buffer.alloc(200_000)).path;
  const request = lessonRequest('exercises', { type: 0, url, path: folder });
  setFaults({ 'exercises.pdf': { speed: 50_000 } });
  await downloads.startDownload(request);
  await waitForMessage('exercises', 'progressCallback');
  await downloads.stopDownload({ id: 'exercises' });
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual([]));
  setFaults({});
  await downloads.startDownload(request);
  expect(await waitForMessage('exercises')).toMatchObject({ code: SUCCESS, total: 200_000 });
});

test('a start removes lessons whose files are missing, and marks interrupted downloads as stopped', async () => {
  const record = (id: string, status: number) => ({ [id]: { ...lessonRequest(id), status } });
  mkdirSync(folderOf('half'), { recursive: true });
  writeFileSync(join(folderOf('half'), 'seg-0.ts'), 'film');
  const halfRecord = {
    half: { ...lessonRequest('half'), status: FINISH, path: join(folderOf('half'), '1.m3u8') },
  };
  const createRecordInFolder = (folder: string, id: string, status: number) => ({
    [id]: { ...lessonRequest(id), status, path: join(root, folder, `7_${id}/1.m3u8`) },
  });
  const missingDriveRecords = {
    ...createRecordInFolder('drive/video', 'away', FINISH),
    ...createRecordInFolder('drive/video', 'pausedAway', USERPAUSE),
  };
  const pausedRecord = createRecordInFolder('video', 'pausedGone', USERPAUSE);
  const comingRecords = {
    ...record('broken', ING),
    ...record('queued', PENDING),
    ...record('pausedInQueue', USERPAUSE),
  };
  const records = {
    ...record('gone', FINISH),
    ...halfRecord,
    ...missingDriveRecords,
    ...pausedRecord,
    ...comingRecords,
  };
  store.set(LocalDataKey.OFFLINE_CACHE_DATA, { 7: records, 8: record('other', FINISH) });
  await scanLocalOffLineFile(7);
  const remainingRecords = store.get(LocalDataKey.OFFLINE_CACHE_DATA) as Record<
    string,
    Record<string, { status: number }>
  >;
  expect(remainingRecords).toMatchObject({
    7: { away: { status: FINISH }, broken: { status: STOP }, queued: { status: STOP } },
    8: { other: { status: FINISH } },
  });
  expect(Object.keys(remainingRecords['7']!)).toEqual([
    'away',
    'pausedAway',
    'broken',
    'queued',
    'pausedInQueue',
  ]);
});

test('while their drive is missing lessons are kept, and interrupted downloads are marked as stopped', async () => {
  const record = (id: string, status: number) => ({ [id]: { ...lessonRequest(id), status } });
  const records = { ...record('broken', ING), ...record('paused', USERPAUSE), ...record('whole', FINISH) };
  store.set(LocalDataKey.OFFLINE_CACHE_DATA, { 7: records });
  vi.spyOn(offlinePaths, 'getOfflineVideoPath').mockReturnValueOnce(join(root, 'drive/video'));
  await scanLocalOffLineFile(7);
  expect(['broken', 'paused', 'whole'].map(id => storedLesson(id).status)).toEqual([STOP, USERPAUSE, FINISH]);
});

test('a drive that is away is asked for one lesson, and lessons of one that wakes up meanwhile are kept', async () => {
  const createRecordOnDrive = (drive: string, id: string) => ({
    [id]: { ...lessonRequest(id), status: FINISH, path: join(root, drive, `video/7_${id}/1.m3u8`) },
  });
  const awake = createRecordOnDrive('awake', 'c');
  mkdirSync(dirname(awake['c']!.path), { recursive: true });
  writeFileSync(awake['c']!.path, '');
  store.set(LocalDataKey.OFFLINE_CACHE_DATA, {
    7: { ...awake, ...createRecordOnDrive('away', 'd'), ...createRecordOnDrive('away', 'e') },
  });
  exists.mockClear().mockResolvedValueOnce(false);
  await scanLocalOffLineFile(7);
  expect(['c', 'd', 'e'].map(storedLesson)).not.toContain(undefined);
  expect(exists.mock.calls.filter(([path]) => path.startsWith(join(root, 'away')))).toHaveLength(2);
});

test('lessons stay in the list when the client starts with another drive in the place of theirs', async () => {
  const path = join(root, 'drive/video/7_away/1.m3u8');
  store.set(LocalDataKey.OFFLINE_CACHE_DATA, {
    7: { away: { ...lessonRequest('away'), status: FINISH, path } },
  });
  const getDataPath = vi.spyOn(offlinePaths, 'getOfflineDataPath').mockReturnValue(join(root, 'drive'));
  const getState = vi.spyOn(appState, 'getState').mockReturnValue(7);
  await createManager().downloads.stopDownload({ id: 'none' });
  getDataPath.mockReturnValue(root);
  getState.mockRestore();
  expect(storedLesson('away')).toBeDefined();
});

test('how far a lesson was watched is stored with it, and never for a lesson that was deleted', () => {
  store.set(LocalDataKey.OFFLINE_CACHE_DATA, {
    7: { watched: lessonRequest('watched') },
    8: { other: lessonRequest('other') },
  });
  storePlayProgress('7', 'watched', 42);
  expect(() => storePlayProgress('7', 'deleted', 42)).toThrow();
  expect(store.get(LocalDataKey.OFFLINE_CACHE_DATA)).toEqual({
    7: { watched: { ...lessonRequest('watched'), playProgress: 42 } },
    8: { other: lessonRequest('other') },
  });
});

test('lessons of the older client move once; what cannot be read stays', async () => {
  const oldFolder = join(root, 'CacheFiles');
  const parameters = Buffer.from(JSON.stringify({ uid: 7, lessonId: 5, url: 'u' })).toString('base64');
  const writeOldLesson = (id: string, description: string) => {
    mkdirSync(join(oldFolder, id), { recursive: true });
    for (const [name, text] of [
      ['prop', description],
      ['x.m3u8', '#EXTM3U'],
      ['1.ts', 'film'],
      ['props', ''],
    ]) {
      writeFileSync(join(oldFolder, id, name!), text!);
    }
  };
  writeOldLesson('11', `current=9\r\ntotal=9\r\nAllParams=${parameters}`);
  writeOldLesson('12', 'current=9\r\ntotal=9\r\nAllParams=!!!');
  let filesAtSave: string[] = [];
  const save = vi.spyOn(localData, 'save').mockImplementationOnce(async () => {
    filesAtSave = readdirSync(join(oldFolder, '11'));
  });
  const file = await open(process.execPath);
  const flush = vi.spyOn(Object.getPrototypeOf(file), 'sync');
  await file.close();
  await compatibleSanLiveFiles(oldFolder);
  // The store was saved before the old files went, and the new playlist is on the disk. So a client that is killed in
  // between has the lesson in one place at least, also if the power fails.
  expect([save.mock.calls.length, filesAtSave]).toEqual([1, ['prop', 'props', 'x.m3u8']]);
  expect(flush).toHaveBeenCalledOnce();
  expect(readdirSync(folderOf('11')).sort()).toEqual(['1.ts', 'x.m3u8']);
  expect(readFileSync(join(folderOf('11'), 'x.m3u8'), 'utf8')).toBe('#EXTM3U');
  expect(storedLesson('11')).toMatchObject({
    status: FINISH,
    _convert: true,
    path: join(folderOf('11'), 'x.m3u8'),
  });
  expect(readdirSync(oldFolder)).toEqual(['12']);

  // A file in the place of the new folder makes the move fail, as a full disk would. The next start tries again.
  writeOldLesson('13', `current=9\r\ntotal=9\r\nAllParams=${parameters}`);
  writeFileSync(folderOf('13'), '');
  await expect(compatibleSanLiveFiles(oldFolder)).rejects.toThrow('13');
  rmSync(folderOf('13'));
  // And the client may have been killed with half of it copied.
  mkdirSync(folderOf('13'));
  writeFileSync(join(folderOf('13'), '1.ts'), 'fi');
  await compatibleSanLiveFiles(oldFolder);
  expect(storedLesson('13').status).toBe(FINISH);
  expect(readFileSync(join(folderOf('13'), '1.ts'), 'utf8')).toBe('film');
});

test.each([
  ['https://h/p/lesson%20one.m3u8?k=1', 'lesson one.m3u8'],
  ['https://h/p/%B5%DA1.m3u8?k=%BD%B2', '%B5%DA1.m3u8'],
  ['C:\\films\\abc.m3u8', 'abc.m3u8'],
  ['abc.m3u8', ''],
  ['https://h/p%5C..%5Cx.m3u8', 'x.m3u8'],
])('the playlist of %s is called %j', (url, name) => expect(getM3U8FileNameFromURL(url)).toBe(name));

test.each([
  ['https://cdn.tsx.example/a/seg-1.ts?sign=2', 'seg-1.ts'],
  ['seg-1.ts', 'seg-1.ts'],
  ['..\\seg-1.ts', ''],
])('the segment of %s is called %j', (line, name) => expect(segmentNameOf(line)).toBe(name));

test('a tag that holds ".ts" is no segment', () =>
  expect(getTsList('#EXTINF:10,seg-1.ts\nseg-1.ts')).toEqual(['seg-1.ts']));
