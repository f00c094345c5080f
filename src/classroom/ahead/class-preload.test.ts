import { beforeEach, expect, test, vi } from 'vitest';
import { appState, STATE } from '../../base/store/state-hub';
import type { LectureDownloadEvent, ListedPackage } from '../../vocabulary';
import { ClassPreload } from './class-preload';
import type { RoomKind } from './room-kinds';

const state = vi.hoisted(() => ({ isOn: true, request: vi.fn(), freeSpace: vi.fn() }));
vi.mock('../../base/http/net-request', () => ({ netRequest: state.request }));
vi.mock('../../settings/gray-control', () => ({ grayControl: { queryGrayConfig: () => state.isOn } }));
vi.mock('../../monitoring/senders/apm', () => ({ apmTool: { _log2APMV2() {} } }));
vi.mock('../../base/class-data/common-data', () => ({ commonData: { getLowDevice: () => false } }));
vi.mock('../../courseware/disk-space', () => ({ getDiskSize: state.freeSpace }));
vi.mock('../courseware/class-courseware', () => ({ classCourseware: { stopDownload: vi.fn() } }));

const LESSON = { lessonId: '7', courseId: '8' };
const A = { sourceType: 81, digest: 'a' };
const B = { sourceType: 114, digest: 'b' };

/** Transfers in the order in which they were started, and how to give them news. */
let transfers: { items: ListedPackage[]; send(event: string): void }[];
let room: ClassPreload<ListedPackage[]>;
const page = vi.fn();
const receivedEvents = () => page.mock.calls.map(([message]) => message.event);

beforeEach(() => {
  transfers = [];
  state.isOn = true;
  page.mockClear();
  state.freeSpace.mockReset().mockResolvedValue(2000);
  state.request.mockReset().mockResolvedValue({ json: async () => ({ errNo: 0, data: [A] }) });
  appState.setStates({ [STATE.ROOM.LESSON_ID]: 7, [STATE.ROOM.COURSE_ID]: 8 });
  const kind: RoomKind<ListedPackage[]> = {
    label: 'test',
    requestLabel: 'test',
    gray: 'switch',
    point: 'point',
    dataUrl: '/pre',
    queryOf: () => ({}),
    accepts: ({ errNo }) => errNo === 0,
    coursewareOf: data => data,
    sourcesOf: items => items,
    download: (items, listener) =>
      void transfers.push({ items, send: event => listener({ event } as LectureDownloadEvent) }),
  };
  room = new ClassPreload(kind);
});

const goToClass = (urlArguments = LESSON) =>
  room._goClassRoomOnlyPreload({ enter: 'https://velmora-class.example' }, urlArguments);
const pageAsksFor = (...items: ListedPackage[]) => room.actionDownload(page, { data: items, uuid: 1 });

test('a page that asks for packages during their early download gets only its further events', async () => {
  await goToClass();
  transfers[0]!.send('startDownload');
  pageAsksFor(A);
  for (const event of ['download', 'finish', 'download']) transfers[0]!.send(event);
  expect(receivedEvents()).toEqual(['download', 'finish']);
  expect(transfers).toHaveLength(1);
});

test('packages that arrived in the last 30 seconds are reported at once, older ones are checked again', async () => {
  vi.useFakeTimers();
  await goToClass();
  transfers[0]!.send('finish');
  vi.advanceTimersByTime(29_999);
  pageAsksFor(A);
  expect(receivedEvents()).toEqual(['finish']);
  vi.advanceTimersByTime(1);
  pageAsksFor(A);
  expect(transfers).toHaveLength(2);
  vi.useRealTimers();
});

test.each<[string, () => unknown, ListedPackage[]]>([
  ['needs one more package', () => {}, [A, B]],
  ['is in another lesson', () => appState.setState(STATE.ROOM.LESSON_ID, 9), [A]],
  ['asks after the early download has failed', () => transfers[0]!.send('downloadError'), [A]],
  ['asks while the gray switch is off', () => (state.isOn = false), [A]],
])('a page that %s gets a download of its own', async (_what, happens, items) => {
  await goToClass();
  happens();
  pageAsksFor(...items);
  expect(transfers[1]!.items).toEqual(items);
  transfers[0]!.send('finish');
  expect(receivedEvents()).toEqual([]);
  transfers[1]!.send('finish');
  expect(receivedEvents()).toEqual(['finish']);
});

test.each<[string, typeof state.request, unknown]>([
  ['free disk space is known', state.freeSpace, 2000],
  ['package list arrives', state.request, { json: async () => ({ errNo: 0, data: [A] }) }],
])('no early download starts if the page asks before the %s', async (_what, requestMock, answer) => {
  let sendAnswer = (_: unknown) => {};
  requestMock.mockReturnValue(new Promise(resolve => (sendAnswer = resolve)));
  const going = goToClass();
  await vi.waitFor(() => expect(requestMock).toHaveBeenCalled());
  // Even a page that lists nothing waits for an answer.
  pageAsksFor();
  sendAnswer(answer);
  await going;
  expect(transfers.map(({ items }) => items)).toEqual([[]]);
});

test.each([
  ['the same lesson does not repeat the request', LESSON, 1],
  ['another lesson sends a new request', { lessonId: '9', courseId: '8' }, 2],
])('going to class a second time for %s', async (_what, second, requests) => {
  await goToClass();
  await goToClass(second);
  expect(state.request).toHaveBeenCalledTimes(requests);
});

test.each([
  ['refuses', async () => ({ json: async () => ({ errNo: 5 }) })],
  ['answers with HTML', async () => ({ json: async () => JSON.parse('<html>') })],
  ['cannot be reached', async () => Promise.reject(new Error('net::ERR_CONNECTION_REFUSED'))],
  ['lists nothing', async () => ({ json: async () => ({ errNo: 0, data: [] }) })],
])('if the service %s, no early download starts, but the page can start one', async (_what, answer) => {
  state.request.mockImplementation(answer);
  await goToClass();
  expect(transfers).toHaveLength(0);
  pageAsksFor(A);
  expect(transfers).toHaveLength(1);
});
