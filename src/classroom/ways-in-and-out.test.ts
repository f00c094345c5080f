import { beforeEach, expect, test, vi } from 'vitest';
import { created, FakeWindow, fakeShell, resetFakeShell } from '../../test/support/fake-shell';
import { roomControllerEvent } from '../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { appState, STATE } from '../base/store/state-hub';
import { studentAppConfig } from '../config';
import { bandwidth } from '../downloads/bandwidth';
import { windowAdapter } from '../home/window-adapter';
import { doubleCloud, localLoadManager } from '../network';
import { desktop } from '../shell';
import { CLOSE_WANTED, ExitRoomType, IEntryEnum, IUpdateStatus, RoomType } from '../vocabulary';
import { modal } from '../windows/overlays/dialog';
import { toast } from '../windows/overlays/toast';
import { appManager, connectClassroom, EV2AppInit, lectureManager } from './index';
import type { ClassroomUpcalls } from './rooms/upcalls';

const blockers = vi.hoisted(() => ({ activeCount: 0 }));
vi.mock('../shell', async () => {
  const { fakeShell } = await import('../../test/support/fake-shell');
  const blockDisplaySleep = () => {
    blockers.activeCount++;
    return () => void blockers.activeCount--;
  };
  const showErrorBox = vi.fn(async () => {});
  return { ...fakeShell, desktop: { blockDisplaySleep, showErrorBox, has: vi.fn(() => true) } };
});
vi.mock('../monitoring/reports/reports');
vi.mock('../monitoring/senders/apm');
vi.mock('../monitoring/uploads/log-archives', () => ({ loggerHelper: { _exit: async () => {} } }));
vi.mock('../settings/gray-control');
vi.mock('../downloads/heavy-work');

const LIVE_URL = 'https://velmora-class.example/room?lessonId=7&courseId=8';
const AI_URL = 'https://velmora-class.example/room?lessonId=9&ai=1&isTeacher=1';

const checkUpdate = vi.fn<ClassroomUpcalls['checkUpdate']>();
connectClassroom({ checkUpdate });
appManager.bindEvent();

let home: FakeWindow;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.now() + 3_600_000 });
  resetFakeShell();
  studentAppConfig._bootstrap();
  appState.reset();
  home = new FakeWindow();
  created.windows.push(home);
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(home);
  checkUpdate.mockResolvedValue({ IS_UPDATE: 0 });
  vi.spyOn(doubleCloud, 'getCourseRules').mockResolvedValue(true);
  vi.spyOn(doubleCloud, 'removeCourseRules').mockReturnValue();
});

const listOpenRooms = () => created.windows.filter(window => window !== home && !window.isDestroyed);

async function enter(url = LIVE_URL): Promise<FakeWindow> {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: url }]);
  await vi.advanceTimersByTimeAsync(0);
  const room = created.windows.at(-1)!;
  room.page.emit('dom-ready');
  return room;
}

test('the classroom window opens when its page is ready, and the home window hides once that is drawn', async () => {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE_URL }]);
  await vi.advanceTimersByTimeAsync(0);
  const [room] = listOpenRooms();
  expect([room!.isVisible(), home.isVisible()]).toEqual([false, true]);
  let draw = () => {};
  room!.page.answer = () => new Promise<void>(resolve => (draw = resolve));
  room!.page.emit('dom-ready');
  expect([room!.isVisible(), home.isVisible(), blockers.activeCount]).toEqual([true, true, 1]);
  await vi.advanceTimersByTimeAsync(0);
  expect(home.isVisible()).toBe(true);
  draw();
  await vi.advanceTimersByTimeAsync(0);
  expect(home.isVisible()).toBe(false);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.MIX_ROOM_LIVE);
  room!.close();
});

test('the home window stays visible if the classroom is closed while it opens', async () => {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE_URL }]);
  await vi.advanceTimersByTimeAsync(0);
  const room = listOpenRooms()[0]!;
  let draw = () => {};
  room.page.answer = () => new Promise<void>(resolve => (draw = resolve));
  room.page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(0);
  // The window stays for a moment, as if its pages were still saving their data.
  vi.spyOn(room, 'destroy').mockImplementationOnce(() => {});
  room.close();
  draw();
  await vi.advanceTimersByTimeAsync(0);
  expect(home.isVisible()).toBe(true);
  room.destroy();
});

const leaveByPage = () =>
  appManager.entryHandle(IEntryEnum.ExitRoomEntry, {
    from: ExitRoomType.fromActionV2,
    options: { config: {}, v2MainWindow: EV2AppInit.mainManager },
  });
const crash = (name: string) => roomControllerEvent.emit('render-process-gone', { name, reason: 'crashed' });

/** `noticeCount`: how often the home page hears that the room's page has asked to leave. */
test.each<[string, (room: FakeWindow) => unknown, noticeCount: number]>([
  ['its page asks to leave', leaveByPage, 1],
  ['its page asks twice to leave', () => Promise.all([leaveByPage(), leaveByPage()]), 1],
  ['its window is closed', room => room.close(), 0],
])(
  'leaving a class shows the home page and cleans up everything when %s',
  async (_how, leave, noticeCount) => {
    const room = await enter();
    const restart = vi.spyOn(localLoadManager, '_start');
    EV2AppInit.mainManager!.addBrowserView({ name: 'room', url: 'https://velmora-class.example/room' });
    await leave(room);
    await vi.advanceTimersByTimeAsync(0);
    expect(listOpenRooms()).toEqual([]);
    expect(home.isVisible()).toBe(true);
    expect(created.views.every(view => view.isDestroyed)).toBe(true);
    expect(created.views.at(-1)!.page.sentMessages.map(([channel]) => channel)).toContain('closeClassWindow');
    expect(blockers.activeCount).toBe(0);
    expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
    expect(restart).toHaveBeenCalled();
    expect(home.page.sentMessages.filter(([channel]) => channel === 'OnExitVideoShow')).toHaveLength(
      noticeCount,
    );
  },
);

test.each<[string, () => unknown[]]>([
  ['the hidden home page', () => [home.id]],
  ['the hidden home page, isolated,', () => [{}]],
])('a class goes on when %s asks to leave it', async (_who, getOptions) => {
  const room = await enter();
  const request = { from: ExitRoomType.fromActionV1, options: getOptions() };
  await appManager.entryHandle(IEntryEnum.ExitRoomEntry, request);
  await vi.advanceTimersByTimeAsync(0);
  expect(room.isDestroyed).toBe(false);
  room.close();
});

test('a class whose page starts its services while its window closes does not begin', async () => {
  const room = await enter();
  // The window stays for a moment, as if its pages were still saving their data.
  vi.spyOn(room, 'destroy').mockImplementationOnce(() => {});
  await leaveByPage();
  expect(() => lectureManager._lectureBootstrap({}, EV2AppInit.mainManager!)).toThrow('left');
  room.destroy();
});

test.each<[string, (room: FakeWindow) => unknown]>([
  [
    'its page asks',
    ({ id }) =>
      appManager.entryHandle(IEntryEnum.ExitRoomEntry, { from: ExitRoomType.fromActionV1, options: [id] }),
  ],
  ['its window is closed', room => room.close()],
])('an older class is left once, and its domain rules are removed, when %s', async (_how, leave) => {
  vi.mocked(doubleCloud.removeCourseRules).mockClear();
  const events: string[] = [];
  for (const event of [IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, IAppGlobalEventEnumV2.APP_CLASSEXIT]) {
    globalEventHub.on(event, () => events.push(event));
  }
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [
    home.id,
    'https://velmora-class.example/live?lessonId=7',
  ]);
  await vi.advanceTimersByTimeAsync(0);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.SAN_LIVE);
  await leave(listOpenRooms()[0]!);
  await vi.advanceTimersByTimeAsync(1);
  expect([listOpenRooms(), home.isVisible(), blockers.activeCount]).toEqual([[], true, 0]);
  expect(doubleCloud.removeCourseRules).toHaveBeenCalledTimes(1);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
  expect(events).toEqual(['APP_BEFORE_CLASSEXIT', 'CLASS_EXIT']);
});

test('a class that is opened while the home page reappears after another class stays open', async () => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  let showHome = () => {};
  vi.spyOn(home, 'whenShown').mockReturnValueOnce(new Promise(resolve => (showHome = resolve)));
  await leaveByPage();
  const nextRoom = await enter(AI_URL);
  expect(room.isDestroyed).toBe(true);
  showHome();
  await vi.advanceTimersByTimeAsync(0);
  expect(nextRoom.isDestroyed).toBe(false);
  nextRoom.close();
});

const click = (enter = LIVE_URL) => appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter }]);

test('a click on a class right after leaving one shows a notice, and the class opens a few seconds later', async () => {
  const toasts = vi.spyOn(toast, 'create').mockResolvedValue(undefined);
  const room = await enter();
  await vi.advanceTimersByTimeAsync(1000);
  // Home is in front while the room still ends its pages.
  room.on('close', () => void click());
  room.close();
  await vi.advanceTimersByTimeAsync(1000);
  await click(AI_URL);
  expect(toasts.mock.calls.map(([, { duration }]) => duration)).toEqual([4000, 3000]);
  expect(listOpenRooms()).toEqual([]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([AI_URL]);
  listOpenRooms()[0]!.close();
});

test('a click on a class counts even if the window of the class before has yet to close', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(1000);
  vi.spyOn(home, 'whenShown').mockImplementationOnce(() => click(AI_URL));
  await leaveByPage();
  await vi.advanceTimersByTimeAsync(5000);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([AI_URL]);
  listOpenRooms()[0]!.close();
});

test('a double click on a class enters it once, even if the student leaves it soon', async () => {
  const toasts = vi.spyOn(toast, 'create').mockClear();
  await click();
  await click();
  await vi.advanceTimersByTimeAsync(1000);
  await click();
  listOpenRooms()[0]!.close();
  await vi.advanceTimersByTimeAsync(20_000);
  expect([listOpenRooms(), toasts.mock.calls]).toEqual([[], []]);
});

test.each([
  ['is replaced by it', false, [AI_URL]],
  ['opens no further one if the student leaves it meanwhile', true, []],
])('a class that asks for another class right after it opened %s', async (_what, isLeft, openUrls) => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(1000);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI_URL, switchRoom: true }]);
  if (isLeft) room.close();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual(openUrls);
  for (const room of listOpenRooms()) room.close();
});

function slowDownService(): void {
  const answerLate = <T>(answer: T) => new Promise<T>(resolve => setTimeout(resolve, 4000, answer));
  vi.mocked(doubleCloud.getCourseRules).mockImplementation(() => answerLate(true));
  checkUpdate.mockImplementation(() => answerLate({ IS_UPDATE: 0 }));
}

test('while the service is slow the student is told to wait, but not in a room', async () => {
  slowDownService();
  const toasts = vi.spyOn(toast, 'create').mockClear().mockResolvedValue(undefined);
  await click();
  await vi.advanceTimersByTimeAsync(1000);
  expect(toasts.mock.lastCall?.[1].msg).toContain('请稍等');
  await vi.advanceTimersByTimeAsync(7000);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([LIVE_URL]);
  home.hide();
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: LIVE_URL, switchRoom: true }]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(toasts).toHaveBeenCalledOnce();
  listOpenRooms()[0]!.close();
});

test('a second click while the service is slow opens no second room, and the first one stays', async () => {
  slowDownService();
  await click();
  await vi.advanceTimersByTimeAsync(6000);
  await click();
  await vi.advanceTimersByTimeAsync(3000);
  const [room] = listOpenRooms();
  room!.page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(20_000);
  expect([room!.isDestroyed, listOpenRooms().length]).toEqual([false, 1]);
  room!.close();
});

test('a downloaded film that is opened while a class waits for the service replaces the class', async () => {
  slowDownService();
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE_URL }]);
  await vi.advanceTimersByTimeAsync(6000);
  const filmUrl = 'vedozeroz://static/film?f=a.m3u8';
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, filmUrl]);
  // Meanwhile the service has answered for the class.
  await vi.advanceTimersByTimeAsync(3000);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([filmUrl]);
  listOpenRooms()[0]!.close();
});

test('a class keeps its rules when the service answers late for the class that it has replaced', async () => {
  slowDownService();
  await click();
  await vi.advanceTimersByTimeAsync(6000);
  vi.mocked(doubleCloud.getCourseRules).mockResolvedValue(true);
  checkUpdate.mockResolvedValue({ IS_UPDATE: 0 });
  const removeRules = vi.mocked(doubleCloud.removeCourseRules).mockClear();
  await click(AI_URL);
  await vi.advanceTimersByTimeAsync(3000);
  expect([listOpenRooms().length, removeRules.mock.calls]).toEqual([1, []]);
  listOpenRooms()[0]!.close();
});

test('an older classroom that is opened while a class waits for the service gets its own host object', async () => {
  slowDownService();
  await click();
  await vi.advanceTimersByTimeAsync(6000);
  const olderRoom = { enter: 'https://velmora-class.example/older', sanLive: 1 };
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, olderRoom]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(listOpenRooms().map(({ options }) => options.bridge?.name)).toEqual(['bwSanlive']);
  listOpenRooms()[0]!.close();
});

test('skipping an update on the way to class opens the class, and skipping one later at home does not', async () => {
  checkUpdate.mockResolvedValue({ IS_UPDATE: 1 });
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE_URL }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(listOpenRooms()).toEqual([]);
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_UPDATE, { type: IUpdateStatus.OPEN });
  await vi.advanceTimersByTimeAsync(1000);
  const skip = async () => {
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_UPDATE, { type: IUpdateStatus.IGNORE });
    await vi.advanceTimersByTimeAsync(0);
  };
  await skip();
  expect(listOpenRooms()).toHaveLength(1);
  listOpenRooms()[0]!.close();
  // When another update is skipped later, at home, no class opens.
  await skip();
  expect(listOpenRooms()).toEqual([]);
});

test('a class that is left before it has drawn anything does not open again', async () => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(1000);
  room.close();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([listOpenRooms(), home.isVisible()]).toEqual([[], true]);
});

test('a class whose page crashes while the home page comes up after it is not opened again', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  vi.spyOn(home, 'whenShown').mockReturnValueOnce(new Promise(resolve => setTimeout(resolve, 500)));
  await leaveByPage();
  crash('room');
  await vi.advanceTimersByTimeAsync(10_000);
  expect([listOpenRooms(), home.isVisible()]).toEqual([[], true]);
});

test('a class that hangs, and crashes while the student closes it, is not opened again', async () => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  room.page.answer = () => new Promise<never>(() => {});
  room.closeForUser();
  crash('room');
  await vi.advanceTimersByTimeAsync(20_000);
  expect([listOpenRooms(), home.isVisible()]).toEqual([[], true]);
});

test('a class of which several pages crash at once is opened again only once', async () => {
  const lostRoom = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  for (const name of ['room', 'courseContainer']) crash(name);
  lostRoom.page.emit('process-gone', { reason: 'crashed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(lostRoom.isDestroyed).toBe(true);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([LIVE_URL]);
  expect(created.windows).toHaveLength(3);
  listOpenRooms()[0]!.close();
});

test('a switch to another class opens its window before the old one closes, and never shows the home page', async () => {
  const oldRoom = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  home.hide();
  const showHome = vi.spyOn(home, 'show');
  const whenRoomsCounted = new Promise(resolve =>
    oldRoom.on('close', () =>
      resolve(listOpenRooms().filter(room => room !== oldRoom && room.isVisible()).length),
    ),
  );
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI_URL, switchRoom: true }], true);
  await vi.advanceTimersByTimeAsync(0);
  expect(oldRoom.isDestroyed).toBe(true);
  expect(await whenRoomsCounted).toBe(1);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([AI_URL]);
  expect(showHome).not.toHaveBeenCalled();
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.AI);
  listOpenRooms()[0]!.close();
});

test('a student who closes the next class while its window is empty gets home, and can enter it again', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  home.hide();
  slowDownService();
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: LIVE_URL, switchRoom: true }]);
  await vi.advanceTimersByTimeAsync(1000);
  listOpenRooms()[0]!.closeForUser();
  expect([listOpenRooms(), home.isVisible()]).toEqual([[], true]);
  await click();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([LIVE_URL]);
  listOpenRooms()[0]!.close();
});

test('a class that follows another one keeps the bandwidth, until the student is back at home', async () => {
  const oldRoom = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const olderRequest = [oldRoom.id, 'https://velmora-class.example/live?lessonId=7'];
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, olderRequest);
  await vi.advanceTimersByTimeAsync(0);
  expect([oldRoom.isDestroyed, bandwidth.isReserved]).toEqual([true, true]);
  listOpenRooms()[0]!.close();
  expect(bandwidth.isReserved).toBe(false);
});

test('after a failed switch of classes, the next class that ends resets its state again', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const whenShown = vi
    .spyOn(FakeWindow.prototype, 'whenShown')
    .mockRejectedValue(new Error('window crashed'));
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI_URL, switchRoom: true }]);
  await vi.advanceTimersByTimeAsync(0);
  whenShown.mockRestore();
  expect(appState.getState(STATE.ROOM.IS_SWITCH)).toBe(false);
  for (const room of listOpenRooms()) room.close();
});

/** `answer`: what the page says to the nth question whether its window may close. `pausesMs`: before each attempt. */
test.each<[what: string, answer: (nth: number) => unknown, pausesMs: number[], isOpen: boolean]>([
  ['stays open if its page refuses', () => false, [0], true],
  ['stays open while the student holds the keys down', nth => nth > 1, [0, 300, 300, 300], true],
  ['closes at the second attempt if its page then agrees', nth => nth > 1, [0, 3000], false],
  ['stays open if its page refuses four attempts', () => false, [0, 1500, 1500, 1500], true],
  [
    'closes at the fifth attempt within six seconds, although its page refuses',
    () => false,
    [0, 1100, 1100, 1100, 1100],
    false,
  ],
  [
    'stays open if its page refuses after five busy seconds',
    nth => new Promise(resolve => setTimeout(resolve, 5000, nth > 1)),
    [0, 2000, 2000],
    true,
  ],
  ['closes if its page agrees', () => true, [0], false],
  ['closes if its page does not answer', () => new Promise(() => {}), [0], false],
  ['closes if its page has crashed', () => Promise.reject(new Error('crashed')), [0], false],
])('a classroom whose close button is clicked %s', async (_what, answer, pausesMs, isOpen) => {
  const room = await enter();
  let questionCount = 0;
  room.page.answer = script => (script.includes(CLOSE_WANTED) ? answer(++questionCount) : undefined) as never;
  for (const pauseMs of pausesMs) {
    await vi.advanceTimersByTimeAsync(pauseMs);
    room.closeForUser();
  }
  await vi.advanceTimersByTimeAsync(10_000);
  expect([!room.isDestroyed, home.isVisible()]).toEqual([isOpen, !isOpen]);
  room.close();
});

test('the close button closes a classroom whose page is still loading', async () => {
  const room = await enter();
  Object.assign(room.page, { isLoading: true, answer: () => new Promise(() => {}) });
  room.closeForUser();
  await vi.advanceTimersByTimeAsync(1000);
  expect([room.isDestroyed, home.isVisible()]).toEqual([true, true]);
});

test('a classroom with two hanging pages asks only once whether to enter it again', async () => {
  const dialogs = vi.spyOn(modal, 'create').mockResolvedValue(undefined);
  const room = await enter();
  EV2AppInit.mainManager!.addBrowserView({ name: 'room', url: 'https://velmora-class.example/room' });
  for (const page of [room.page, created.views.at(-1)!.page]) page.emit('unresponsive');
  await vi.advanceTimersByTimeAsync(0);
  expect(dialogs.mock.calls.map(([, { title }]) => title)).toEqual(['教室没有反应了']);
  room.close();
});

test('a classroom can still be closed if the clock is set back between two clicks on its close button', async () => {
  const room = await enter();
  let mayClose = false;
  room.page.answer = script => (script.includes(CLOSE_WANTED) ? mayClose : undefined) as never;
  room.closeForUser();
  await vi.advanceTimersByTimeAsync(2000);
  mayClose = true;
  vi.setSystemTime(Date.now() - 3_600_000);
  room.closeForUser();
  await vi.advanceTimersByTimeAsync(0);
  expect(room.isDestroyed).toBe(true);
});

const FILM_URL = 'vedozeroz://static/film?f=a.m3u8';
const ROOMS: Record<string, { request: unknown; address: string }> = {
  'a class': { request: { enter: LIVE_URL }, address: LIVE_URL },
  'an older class': {
    request: 'https://velmora-class.example/live?lessonId=7',
    address: 'https://velmora-class.example/live',
  },
  'a downloaded lesson': {
    request: { offline: true, url: 'file:///room/room.html', id: '3', uid: '9' },
    address: 'vedozeroz://static/room/room.html',
  },
  'an older film': { request: FILM_URL, address: FILM_URL },
};
const PAIRS = Object.keys(ROOMS).flatMap(from => Object.keys(ROOMS).map(to => [from, to] as const));

test.each(PAIRS)('from %s to %s: only the second stays open, and leads back home', async (from, to) => {
  for (const name of [from, to]) {
    await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, ROOMS[name]!.request]);
    await vi.advanceTimersByTimeAsync(6000);
  }
  const [room, ...otherRooms] = listOpenRooms();
  expect([room!.page.url, otherRooms]).toEqual([expect.stringContaining(ROOMS[to]!.address), []]);
  expect([room!.isVisible(), home.isVisible(), blockers.activeCount]).toEqual([true, false, 1]);
  await leaveByPage();
  await vi.advanceTimersByTimeAsync(0);
  expect([listOpenRooms(), home.isVisible(), blockers.activeCount]).toEqual([[], true, 0]);
});

test.each(Object.keys(ROOMS))('%s that loads slowly is covered by the loading page', async name => {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, ROOMS[name]!.request]);
  await vi.advanceTimersByTimeAsync(500);
  const room = listOpenRooms()[0]!;
  expect(room.views).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(room.views.map(({ page }) => page.url)).toEqual([expect.stringContaining('loading/index.html')]);
  room.close();
});

test('a crash in a downloaded lesson closes it and shows the home page', async () => {
  const { request } = ROOMS['a downloaded lesson']!;
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, request]);
  await vi.advanceTimersByTimeAsync(6000);
  listOpenRooms()[0]!.page.emit('process-gone', { reason: 'crashed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect([listOpenRooms(), home.isVisible()]).toEqual([[], true]);
});

test('no window opens again when the client quits during a switch of classes', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  slowDownService();
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: `${LIVE_URL}&next=1` }]);
  await vi.advanceTimersByTimeAsync(1000);
  const isQuitting = vi.spyOn(fakeShell.application, 'isQuitting', 'get').mockReturnValue(true);
  for (const window of [...created.windows]) window.close();
  await vi.advanceTimersByTimeAsync(20_000);
  isQuitting.mockRestore();
  expect(created.windows.every(({ isDestroyed }) => isDestroyed)).toBe(true);
});

test.each<[string, () => unknown]>([
  ['crashes', () => crash('room')],
  ['asks to leave', leaveByPage],
])('a page that %s while its class is being replaced changes nothing', async (_what, happen) => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const whenShown = vi.spyOn(FakeWindow.prototype, 'whenShown');
  whenShown.mockImplementation(() => new Promise(resolve => setTimeout(resolve, 500)));
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI_URL, switchRoom: true }]);
  await happen();
  await vi.advanceTimersByTimeAsync(2000);
  whenShown.mockRestore();
  expect([listOpenRooms().map(({ page }) => page.url), home.isVisible()]).toEqual([[AI_URL], false]);
  listOpenRooms()[0]!.close();
});

test('an older classroom opened after a class gets its own host object, also after a crash', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const olderRoom = { enter: 'https://velmora-class.example/older', switchRoom: true, sanLive: 1 };
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [olderRoom]);
  await vi.advanceTimersByTimeAsync(6000);
  const [firstRoom] = listOpenRooms();
  crash('mainWindow');
  await vi.advanceTimersByTimeAsync(1000);
  const [secondRoom] = listOpenRooms();
  expect([firstRoom, secondRoom].map(room => room!.options.bridge?.name)).toEqual(['bwSanlive', 'bwSanlive']);
  expect(secondRoom).not.toBe(firstRoom);
  secondRoom!.close();
});

test('a page that asks for another class without "switchRoom" leaves its own class first', async () => {
  const oldRoom = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const onLeaving = vi.fn();
  globalEventHub.once(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, onLeaving);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [JSON.stringify({ enter: AI_URL })]);
  await vi.advanceTimersByTimeAsync(0);
  expect([oldRoom.isDestroyed, onLeaving.mock.calls.length]).toEqual([true, 1]);
  expect(listOpenRooms().map(({ page }) => page.url)).toEqual([AI_URL]);
  listOpenRooms()[0]!.close();
});

test.each([{ switchRoom: true }, { enter: 'x' }, 'https://velmora-class.example/live'])(
  'a class stays open if its page asks for another one with the invalid request %j',
  async request => {
    const room = await enter();
    await vi.advanceTimersByTimeAsync(6000);
    await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [request]);
    await vi.advanceTimersByTimeAsync(0);
    expect([listOpenRooms(), home.isVisible()]).toEqual([[room], false]);
    expect(appState.getState(STATE.ROOM.LESSON_ID)).toBe('7');
    room.close();
  },
);

test('a class whose rules cannot be fetched does not open, and the home page stays', async () => {
  vi.mocked(doubleCloud.getCourseRules).mockRejectedValue(new Error('net::ERR_INTERNET_DISCONNECTED'));
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE_URL }]);
  await vi.advanceTimersByTimeAsync(0);
  expect([listOpenRooms(), home.isVisible(), blockers.activeCount]).toEqual([[], true, 0]);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
});

test.each([
  ['the service refuses', { enter: LIVE_URL }, '请检查网络'],
  ['the link leads nowhere', { enter: 'class.example/room' }, '没有找到这间教室'],
  ['the lesson has no page', { offline: true, url: 5 }, '教室没能打开'],
])('a student who cannot enter a class is told the reason: %s', async (_reason, request, sentence) => {
  vi.mocked(doubleCloud.getCourseRules).mockResolvedValue(false);
  const toasts = vi.spyOn(toast, 'create').mockResolvedValue(undefined);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, request]);
  await vi.advanceTimersByTimeAsync(0);
  expect(toasts.mock.lastCall?.[1]).toMatchObject({ msg: expect.stringContaining(sentence) });
});

test.each([true, false])(
  'a room request without an address shows an error, in a dialog of the system: %s',
  async hasBox => {
    vi.mocked(desktop.has).mockReturnValue(hasBox);
    const showErrorBox = vi.mocked(desktop.showErrorBox).mockClear();
    const toasts = vi.spyOn(toast, 'create').mockClear().mockResolvedValue(undefined);
    await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { sanLive: 1 }]);
    await vi.advanceTimersByTimeAsync(0);
    const message = hasBox ? showErrorBox.mock.lastCall?.[1] : toasts.mock.lastCall?.[1].msg;
    expect([message, home.isVisible()]).toEqual([expect.stringContaining('请退出重新进入'), true]);
  },
);

test('a refused switch of rooms closes the class and shows the home page', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  vi.mocked(doubleCloud.getCourseRules).mockResolvedValue(false);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: LIVE_URL, switchRoom: true }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(listOpenRooms()).toEqual([]);
  expect([home.isVisible(), blockers.activeCount]).toEqual([true, 0]);
});
