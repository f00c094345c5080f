import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import type { PackageRunReceiver } from '../../courseware/package-run';
import { grayControl } from '../../settings/gray-control';
import {
  ContainerSignalType,
  type IFEDownloadEventType,
  type LectureDownloadEvent,
  type ListedPackage,
  type PlacedPackage,
} from '../../vocabulary';
import { ClassCourseware } from './class-courseware';
import { courseWareData } from './courseware-record';
import { dataSplitByTid, formatOriginResource } from './lesson-lists';
import { type ResourceStatus, TidResourceDownload } from './resource-gate';

interface Run {
  list: PlacedPackage[];
  report(event: IFEDownloadEventType, more?: Partial<LectureDownloadEvent['parameters']>): void;
  stop: ReturnType<typeof vi.fn>;
}
const runs: Run[] = [];

vi.mock('../../courseware/package-run', () => ({
  PackageRun: class {
    readonly stop = vi.fn();
    async start(list: PlacedPackage[], _config: object, receiver: PackageRunReceiver) {
      const report: Run['report'] = (event, more) =>
        receiver({ event, parameters: { event, progress: 0, errNo: 0, errType: '', errMsg: '', ...more } });
      runs.push({ list, report, stop: this.stop });
    }
  },
}));
vi.mock('../../monitoring/senders/apm', () => ({ apmTool: { _log2APMV2: vi.fn() } }));

const createListedPackage = (sourceType: number, tid?: number): ListedPackage => ({
  sourceType,
  url: `http://cdn/${sourceType}-${tid}`,
  digest: `d${sourceType}${tid ?? ''}`,
  tid,
});
const QUESTIONS = [1, 2, 3, 4].map(tid => createListedPackage(2, tid));

const lesson = (id: number, more: object = {}) => ({
  curResourceId: id,
  resource: [
    {
      // The service writes ids as numbers or as text.
      resourceId: String(id),
      sourceList: [createListedPackage(81)],
      resourceSplitConfig: true,
      softwarePackageList: [createListedPackage(81)],
      resourcePackageList: QUESTIONS,
      downloadVolume: 50,
      lastSendTid: 2,
      ...more,
    },
  ],
});
const digestsOf = (run: Run | undefined) => run?.list.map(({ extData }) => extData.digest);

let courseware: ClassCourseware;
beforeEach(() => {
  runs.length = 0;
  courseware = new ClassCourseware();
  vi.spyOn(grayControl, 'queryGrayConfig').mockImplementation(key =>
    key === 'PC_ZOZODAD_OPTIMIZE' ? { open: 1, cosCpy: 1 } : 0,
  );
});

test('a page that asks for courseware during its early download joins it and gets its further events', () => {
  const [onTheWay, page] = [vi.fn(), vi.fn()];
  courseware.runMIXRoomLectureDownload(lesson(1), onTheWay, true);
  expect(digestsOf(runs[0])).toEqual(['d81', 'd22', 'd23']);
  runs[0]!.report('download');
  courseware.runMIXRoomLectureDownload(lesson(1), page);
  expect(runs).toHaveLength(1);
  runs[0]!.report('finish');
  expect([onTheWay, page].map(receiver => receiver.mock.calls.length)).toEqual([1, 1]);
  courseware.runMIXRoomLectureDownload(lesson(1), page);
  expect(runs).toHaveLength(2);
});

test.each([
  ['was stopped', () => courseware.stopDownload()],
  [
    'could not start',
    () =>
      expect(() =>
        courseware.runMIXRoomLectureDownload({ curResourceId: 1, resource: [] }, vi.fn(), true),
      ).toThrow(),
  ],
])('a page starts its own download if the early one %s', (_, end) => {
  courseware.runMIXRoomLectureDownload(lesson(1), vi.fn(), true);
  end();
  const page = vi.fn();
  courseware.runMIXRoomLectureDownload(lesson(1), page);
  runs.at(-1)!.report('finish');
  expect(page).toHaveBeenCalledOnce();
});

test('the end of a package download of the last lesson does not affect the next lesson', () => {
  const page = vi.fn();
  courseware.runMIXRoomLectureDownload(lesson(1), vi.fn());
  courseware.runLectureSingleDownload(4, vi.fn());
  courseware.runMIXRoomLectureDownload(lesson(2), page);
  runs[1]!.report('finish');
  runs[2]!.report('finish');
  expect(page).toHaveBeenCalledOnce();
});

test('the idle download fetches all remaining packages except the one that a signal is waiting for', () => {
  const onDone = vi.fn();
  courseware.runMIXRoomLectureDownload(lesson(1, { downloadVolume: 0 }), vi.fn());
  courseware.runLectureSingleDownload(3, vi.fn());
  expect(runs[0]!.stop).toHaveBeenCalled();
  expect(digestsOf(runs[1])).toEqual(['d23']);
  courseware.runMIXRoomLectureIdleDownload({}, onDone);
  expect(digestsOf(runs[2])).toEqual(['d21', 'd22', 'd24']);
  runs[2]!.report('download', { progress: 50 });
  runs[2]!.report('download', { progress: 100, allDoneList: [] });
  expect(onDone).toHaveBeenCalledExactlyOnceWith([]);
});

test('questions whose packages share a folder wait for a download each', () => {
  courseware.runMIXRoomLectureDownload(
    lesson(1, { resourcePackageList: [createListedPackage(23, 1), createListedPackage(23, 2)] }),
    vi.fn(),
  );
  for (const tid of [1, 2]) courseware.runLectureSingleDownload(tid, vi.fn());
  expect(runs.slice(1).map(digestsOf)).toEqual([['d231'], ['d232']]);
});

test('an interrupted idle download goes on when no question waits any more, unless the class is over', () => {
  courseware.runMIXRoomLectureDownload(lesson(1, { downloadVolume: 0 }), vi.fn());
  courseware.runLectureSingleDownload(3, vi.fn());
  courseware.runMIXRoomLectureIdleDownload({}, vi.fn());
  courseware.runLectureSingleDownload(4, vi.fn());
  expect(runs[2]!.stop).toHaveBeenCalled();
  runs[3]!.report('finish');
  expect(runs).toHaveLength(4);
  const folder = runs[1]!.list[0]!.targetUnzipPath;
  mkdirSync(folder, { recursive: true });
  onTestFinished(() => removeFolder(folder));
  runs[1]!.report('finish');
  // No package is on the disk here, only a folder with those of other questions.
  expect(digestsOf(runs[4])).toEqual(['d21', 'd22', 'd23', 'd24']);
  courseware.runLectureSingleDownload(2, vi.fn());
  courseware.stopDownload();
  runs[5]!.report('finish');
  expect(runs).toHaveLength(6);
});

test('without the gray switch a lesson is downloaded in one list, and nothing is left for idle times', () => {
  vi.mocked(grayControl.queryGrayConfig).mockReturnValue({ open: 0, cosCpy: 1 });
  const onDone = vi.fn();
  courseware.runMIXRoomLectureDownload(lesson(1), vi.fn());
  courseware.runMIXRoomLectureIdleDownload({}, onDone);
  expect(digestsOf(runs[0])).toEqual(['d81']);
  expect(onDone).toHaveBeenCalledWith([]);
});

test.each([
  [4, 50, [4, 5, 6, 7, 8], [9, 10]],
  ['4', 50, [4, 5, 6, 7, 8], [9, 10]],
  [99, 50, [1, 2, 3, 4, 5], [6, 7, 8, 9, 10]],
  [4, 4, [], [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]],
  [4, -1, [], [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]],
  [4, 100, [1, 2, 3, 4, 5, 6, 7, 8, 9, 10], []],
])('from question %j on, %i percent: %j first, and %j in idle times', (tid, percent, mainTids, idleTids) => {
  const items = Array.from({ length: 10 }, (_, index) => ({ tid: index + 1 }) as PlacedPackage);
  const { mainList, idleList } = dataSplitByTid(items, tid, percent);
  expect([mainList, idleList].map(list => list.map(item => item.tid))).toEqual([mainTids, idleTids]);
});

test('class data is converted to one record for each room, up to the first unreadable one', () => {
  const sourceList = [
    createListedPackage(1),
    { ...createListedPackage(2), resourceSize: 7 },
    createListedPackage(9),
    createListedPackage(10),
  ];
  const courses = [{ liveRoomIdList: [0], sourceList, coursewareUrl: 'online' }, { liveRoomIdList: [5] }];
  const record = new courseWareData().coursewareDataFormat(8, { courseWare: courses as never });
  expect(record).toMatchObject({ dataComplated: true, coursewareCdnUrlListSwitch: false, curResourceId: 8 });
  expect(record.resource).toHaveLength(1);
  expect(record.resource[0]).toMatchObject({
    resourceId: 8,
    courseware: { online: false, app: { type: 'h5', percentage: 10 }, data: { md5: 'd2', resourceSize: 7 } },
    uiConfig: { data: { percentage: 20, md5: 'd9' } },
    lbkSignal: { md5: 'd10' },
  });
  expect(formatOriginResource(record).sourceList.map(({ sourceType }) => sourceType)).toEqual([9, 10, 1, 2]);
});

test('a lesson that comes in parts is converted with all its parts', () => {
  const zip = (md5: string) => ({ url: `http://cdn/${md5}`, md5, filename: `${md5}.zip` });
  const course = {
    liveRoomIdList: [5],
    sourceList: [createListedPackage(2)],
    lectureSwitch: 1,
    lectureZips: [zip('a'), zip('b')],
    lectureZipMd5: 'a',
    resourceSplitConfig: 1,
    resourcePackageList: QUESTIONS,
    downloadVolume: 50,
  };
  const { resource } = new courseWareData().coursewareDataFormat(5, { courseWare: [course] });
  const fragmentZips = ['a', 'b'].map(md5 => ({ url: `http://cdn/${md5}`, md5, name: `${md5}.zip` }));
  expect(resource[0]).toMatchObject({
    courseware: { data: { url: 'http://cdn/a', md5: 'a', fragment: { fragmentZips } } },
    resourceSplitConfig: 1,
    resourcePackageList: QUESTIONS,
    downloadVolume: 50,
  });
});

// --- the gate

/** The numbers that pages get. */
const [ING, PASS, FAIL, ABORT, NOFOUND] = [1, 2, 3, 4, 5] as const;
const sentStatuses: ResourceStatus[] = [];
const takeStatuses = () => sentStatuses.splice(0).map(({ tid, status }) => [tid, status]);
const signal = (
  tid?: number,
  actionType: ContainerSignalType = ContainerSignalType.Update,
  name = 'choice',
) => ({
  signal: { data: { tid } },
  actionType,
  container: { name, rootPath: '/choice' },
});

function createGate(isThere = false) {
  courseware.runMIXRoomLectureDownload(lesson(1), vi.fn());
  runs.length = 0;
  vi.spyOn(courseware, 'checkSingleFinished').mockResolvedValue(isThere);
  return new TidResourceDownload(status => sentStatuses.push(status), courseware);
}

test.each([
  ['whose package is there', signal(2), true, []],
  ['without a question', signal(), false, []],
  ['that closes', signal(2, ContainerSignalType.Close), false, []],
  ['that opens the course', signal(2, ContainerSignalType.Bootstrap, 'courseContainer'), false, []],
  ['of a question that the lesson lacks', signal(77), false, [[77, NOFOUND]]],
])('a signal %s goes on at once', async (_, waitingSignal, isThere, expected) => {
  expect(await createGate(isThere).handleTid(waitingSignal)).toBe(true);
  expect(takeStatuses()).toEqual(expected);
  expect(runs).toEqual([]);
});

test.each<[string, IFEDownloadEventType, string, boolean, Partial<ResourceStatus>]>([
  ['arrives', 'finish', '', true, { status: PASS, pageUrl: join('/choice/index.html') }],
  [
    'fails because the disk is full',
    'downloadError',
    '1003_2',
    false,
    { status: FAIL, errMsg: '存储空间不足，释放空间后重试吧～' },
  ],
  [
    'fails because of the network',
    'downloadError',
    '1004_2',
    false,
    { status: FAIL, errMsg: '网络不稳定，尝试更换网络重试吧～' },
  ],
])('a signal waits until its package %s', async (_, event, errType, canPass, lastStatus) => {
  const pendingAnswer = createGate().handleTid(signal(2));
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  runs[0]!.report('download');
  runs[0]!.report(event, { errType });
  expect(await pendingAnswer).toBe(canPass);
  expect(sentStatuses.at(-1)).toMatchObject(lastStatus);
  expect(takeStatuses()[0]).toEqual([2, ING]);
});

test.each([
  ['begins a question', signal(2, ContainerSignalType.Bootstrap)],
  ['turns a page', signal(2, ContainerSignalType.Update, 'courseContainer')],
])('a signal that %s waits for its package', async (_, waitingSignal) => {
  void createGate().handleTid(waitingSignal);
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  expect(takeStatuses()).toEqual([[2, ING]]);
});

test('a package that was downloaded ahead of class is there only when it is unpacked', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'package-'));
  onTestFinished(() => removeFolder(folder));
  const [fullPath, targetUnzipPath] = [join(folder, '2.zip'), join(folder, '2')];
  const item = { fullPath, targetUnzipPath, extData: { unzipRemovePath: true } } as PlacedPackage;
  const isThere = () => courseware.checkSingleFinished(item);
  writeFileSync(fullPath, '');
  expect(await isThere()).toBe(false);
  mkdirSync(targetUnzipPath);
  expect(await isThere()).toBe(true);
});

test('two signals of one question wait for one download, and go on together', async () => {
  const gate = createGate();
  const pendingAnswers = [gate.handleTid(signal(1))];
  await vi.waitFor(() => expect(takeStatuses()).toEqual([[1, ING]]));
  pendingAnswers.push(gate.handleTid(signal(1)));
  await vi.waitFor(() => expect(sentStatuses).toHaveLength(2));
  expect(takeStatuses()).toEqual([
    [1, ABORT],
    [1, ING],
  ]);
  expect(runs).toHaveLength(1);
  runs[0]!.report('finish');
  expect(await Promise.all(pendingAnswers)).toEqual([true, true]);
  expect(takeStatuses()).toEqual([
    [1, PASS],
    [1, PASS],
  ]);
});

test('the page follows the package of the latest question only, but each signal gets its answer', async () => {
  const gate = createGate();
  const firstAnswer = gate.handleTid(signal(1));
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  const secondAnswer = gate.handleTid(signal(2));
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  expect(takeStatuses()).toEqual([
    [1, ING],
    [1, ABORT],
    [2, ING],
  ]);
  runs[0]!.report('finish');
  runs[1]!.report('downloadError', { errType: '1004_2' });
  expect(await Promise.all([firstAnswer, secondAnswer])).toEqual([true, false]);
  expect(takeStatuses()).toEqual([
    [1, PASS],
    [2, FAIL],
  ]);
  for (const tid of ['2', 2]) {
    const runCount = runs.length;
    const pendingAnswer = gate.reTryTid(tid);
    await vi.waitFor(() => expect(runs).toHaveLength(runCount + 1));
    runs[runCount]!.report('finish');
    expect(await pendingAnswer).toBe(true);
  }
});
