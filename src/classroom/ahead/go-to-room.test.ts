import { beforeEach, expect, test, vi } from 'vitest';
import { appState, STATE } from '../../base/store/state-hub';
import type { LectureDownloadEvent, ListedPackage } from '../../vocabulary';
import { GoToRoom } from './go-to-room';
import type { RoomKind } from './room-kinds';

const state = vi.hoisted(() => ({ isOn: true, request: vi.fn() }));
vi.mock('../../base/http/net-request', () => ({ netRequest: state.request }));
vi.mock('../../settings/gray-control', () => ({ grayControl: { queryGrayConfig: () => state.isOn } }));
vi.mock('../../monitoring/senders/apm', () => ({ apmTool: { _log2APMV2() {} } }));
vi.mock('../../base/class-data/common-data', () => ({ commonData: { getLowDevice: () => false } }));
vi.mock('../../courseware/disk-space', () => ({ getDiskSize: async () => 2000 }));
vi.mock('../courseware/class-courseware', () => ({ classCourseware: { stopDownload: vi.fn() } }));

const LESSON = { lessonId: '7', courseId: '8' };
const A = { sourceType: 81, digest: 'a' };
const B = { sourceType: 114, digest: 'b' };

/** Transfers in the order in which they were started, and how to give them news. */
let transfers: { items: ListedPackage[]; tell(event: string): void }[];
let room: GoToRoom<ListedPackage[]>;
const page = vi.fn();
const heard = () => page.mock.calls.map(([message]) => message.event);

beforeEach(() => {
  transfers = [];
  state.isOn = true;
  page.mockClear();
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
      void transfers.push({ items, tell: event => listener({ event } as LectureDownloadEvent) }),
  };
  room = new GoToRoom(kind);
});

const goToClass = (urlArguments = LESSON) =>
  room._goClassRoomOnlyPreload({ enter: 'https://velmora-class.example' }, urlArguments);
const pageAsksFor = (...items: ListedPackage[]) => room.actionDownload(page, { data: items, uuid: 1 });

test('the page hears the rest of what began before it came', async () => {
  await goToClass();
  transfers[0]!.tell('startDownload');
  pageAsksFor(A);
  for (const event of ['download', 'finish', 'download']) transfers[0]!.tell(event);
  expect(heard()).toEqual(['download', 'finish']);
  expect(transfers).toHaveLength(1);
});

test('what has just come is handed over at once, and what came long ago is looked at again', async () => {
  vi.useFakeTimers();
  await goToClass();
  transfers[0]!.tell('finish');
  vi.advanceTimersByTime(29_999);
  pageAsksFor(A);
  expect(heard()).toEqual(['finish']);
  vi.advanceTimersByTime(1);
  pageAsksFor(A);
  expect(transfers).toHaveLength(2);
  vi.useRealTimers();
});

test.each<[string, () => unknown, ListedPackage[]]>([
  ['needs a package more', () => {}, [A, B]],
  ['is in another lesson', () => appState.setState(STATE.ROOM.LESSON_ID, 9), [A]],
  ['comes after a failure', () => transfers[0]!.tell('downloadError'), [A]],
  ['comes without the switch', () => (state.isOn = false), [A]],
])('a page that %s gets a download of its own', async (_what, happens, items) => {
  await goToClass();
  happens();
  pageAsksFor(...items);
  expect(transfers[1]!.items).toEqual(items);
  transfers[0]!.tell('finish');
  expect(heard()).toEqual([]);
  transfers[1]!.tell('finish');
  expect(heard()).toEqual(['finish']);
});

test("a page's own download is not replaced by data that comes late", async () => {
  let dataComes = (_: object) => {};
  state.request.mockReturnValue(new Promise(resolve => (dataComes = resolve)));
  const going = goToClass();
  await vi.waitFor(() => expect(state.request).toHaveBeenCalled());
  pageAsksFor(A);
  dataComes({ json: async () => ({ errNo: 0, data: [A] }) });
  await going;
  expect(transfers).toHaveLength(1);
});

test.each([
  ['the same lesson', LESSON, 1],
  ['another lesson', { lessonId: '9', courseId: '8' }, 2],
])('on the way to class the student presses again, for %s', async (_what, second, requests) => {
  await goToClass();
  await goToClass(second);
  expect(state.request).toHaveBeenCalledTimes(requests);
});

test.each([
  ['refuses', async () => ({ json: async () => ({ errNo: 5 }) })],
  ['talks nonsense', async () => ({ json: async () => JSON.parse('<html>') })],
  ['is dead', async () => Promise.reject(new Error('net::ERR_CONNECTION_REFUSED'))],
  ['lists nothing', async () => ({ json: async () => ({ errNo: 0, data: [] }) })],
])('a service that %s costs only the head start', async (_what, answer) => {
  state.request.mockImplementation(answer);
  await goToClass();
  expect(transfers).toHaveLength(0);
  pageAsksFor(A);
  expect(transfers).toHaveLength(1);
});
