import { beforeEach, expect, test, vi } from 'vitest';
import { appState, STATE } from '../../base/store/state-hub';
import type { LectureDownloadEvent, ListedPackage } from '../../vocabulary';
import { ClassPreload } from './class-preload';
import type { RoomKind } from './room-kinds';

const mocks = vi.hoisted(() => ({ isSwitchOn: true, netRequest: vi.fn(), getDiskSize: vi.fn() }));
vi.mock('../../base/http/net-request', () => ({ netRequest: mocks.netRequest }));
vi.mock('../../settings/gray-control', () => ({ grayControl: { queryGrayConfig: () => mocks.isSwitchOn } }));
vi.mock('../../monitoring/senders/apm', () => ({ apmTool: { _log2APMV2() {} } }));
vi.mock('../../base/class-data/common-data', () => ({ commonData: { getLowDevice: () => false } }));
vi.mock('../../courseware/disk-space', () => ({ getDiskSize: mocks.getDiskSize }));
vi.mock('../courseware/class-courseware', () => ({ classCourseware: { stopDownload: vi.fn() } }));

const LESSON = { lessonId: '7', courseId: '8' };
const PACKAGE_A = { sourceType: 81, digest: 'a' };
const PACKAGE_B = { sourceType: 114, digest: 'b' };

/** Transfers in the order in which they were started, and how to give them news. */
let transfers: { items: ListedPackage[]; send(event: string): void }[];
let preload: ClassPreload<ListedPackage[]>;
const pageListener = vi.fn();
const receivedEvents = () => pageListener.mock.calls.map(([message]) => message.event);

beforeEach(() => {
  transfers = [];
  mocks.isSwitchOn = true;
  pageListener.mockClear();
  mocks.getDiskSize.mockReset().mockResolvedValue(2000);
  mocks.netRequest.mockReset().mockResolvedValue({ json: async () => ({ errNo: 0, data: [PACKAGE_A] }) });
  appState.setStates({ [STATE.ROOM.LESSON_ID]: 7, [STATE.ROOM.COURSE_ID]: 8 });
  const kind: RoomKind<ListedPackage[]> = {
    label: 'test',
    requestLabel: 'test',
    grayKey: 'switch',
    point: 'point',
    dataUrl: '/pre',
    queryOf: () => ({}),
    accepts: ({ errNo }) => errNo === 0,
    coursewareOf: data => data,
    sourcesOf: items => items,
    download: (items, listener) =>
      void transfers.push({ items, send: event => listener({ event } as LectureDownloadEvent) }),
  };
  preload = new ClassPreload(kind);
});

const goToClass = (urlArguments = LESSON) =>
  preload._goClassRoomOnlyPreload({ enter: 'https://velmora-class.example' }, urlArguments);
const requestByPage = (...items: ListedPackage[]) =>
  preload.serveDownloadRequest(pageListener, { data: items, uuid: 1 });

test('a page that asks for packages during their early download gets only its further events', async () => {
  await goToClass();
  transfers[0]!.send('startDownload');
  requestByPage(PACKAGE_A);
  for (const event of ['download', 'finish', 'download']) transfers[0]!.send(event);
  expect(receivedEvents()).toEqual(['download', 'finish']);
  expect(transfers).toHaveLength(1);
});

test('packages that arrived in the last 30 seconds are reported at once, older ones are checked again', async () => {
  vi.useFakeTimers();
  await goToClass();
  transfers[0]!.send('finish');
  vi.advanceTimersByTime(29_999);
  requestByPage(PACKAGE_A);
  expect(receivedEvents()).toEqual(['finish']);
  vi.advanceTimersByTime(1);
  requestByPage(PACKAGE_A);
  expect(transfers).toHaveLength(2);
  vi.useRealTimers();
});

test.each<[string, () => unknown, ListedPackage[]]>([
  ['needs one more package', () => {}, [PACKAGE_A, PACKAGE_B]],
  ['is in another lesson', () => appState.setState(STATE.ROOM.LESSON_ID, 9), [PACKAGE_A]],
  ['asks after the early download has failed', () => transfers[0]!.send('downloadError'), [PACKAGE_A]],
  ['asks while the gray switch is off', () => (mocks.isSwitchOn = false), [PACKAGE_A]],
])('a page that %s gets a download of its own', async (_what, happens, items) => {
  await goToClass();
  happens();
  requestByPage(...items);
  expect(transfers[1]!.items).toEqual(items);
  transfers[0]!.send('finish');
  expect(receivedEvents()).toEqual([]);
  transfers[1]!.send('finish');
  expect(receivedEvents()).toEqual(['finish']);
});

test.each<[string, typeof mocks.netRequest, unknown]>([
  ['free disk space is known', mocks.getDiskSize, 2000],
  ['package list arrives', mocks.netRequest, { json: async () => ({ errNo: 0, data: [PACKAGE_A] }) }],
])('no early download starts if the page asks before the %s', async (_what, requestMock, answer) => {
  let sendAnswer = (_: unknown) => {};
  requestMock.mockReturnValue(new Promise(resolve => (sendAnswer = resolve)));
  const goingToClass = goToClass();
  await vi.waitFor(() => expect(requestMock).toHaveBeenCalled());
  // Even a page that lists nothing waits for an answer.
  requestByPage();
  sendAnswer(answer);
  await goingToClass;
  expect(transfers.map(({ items }) => items)).toEqual([[]]);
});

test.each([
  ['the same lesson does not repeat the request', LESSON, 1],
  ['another lesson sends a new request', { lessonId: '9', courseId: '8' }, 2],
])('going to class a second time for %s', async (_what, secondLesson, requestCount) => {
  await goToClass();
  await goToClass(secondLesson);
  expect(mocks.netRequest).toHaveBeenCalledTimes(requestCount);
});

test.each([
  ['refuses', async () => ({ json: async () => ({ errNo: 5 }) })],
  ['answers with HTML', async () => ({ json: async () => JSON.parse('<html>') })],
  ['cannot be reached', async () => Promise.reject(new Error('net::ERR_CONNECTION_REFUSED'))],
  ['lists nothing', async () => ({ json: async () => ({ errNo: 0, data: [] }) })],
])('if the service %s, no early download starts, but the page can start one', async (_what, answer) => {
  mocks.netRequest.mockImplementation(answer);
  await goToClass();
  expect(transfers).toHaveLength(0);
  requestByPage(PACKAGE_A);
  expect(transfers).toHaveLength(1);
});
