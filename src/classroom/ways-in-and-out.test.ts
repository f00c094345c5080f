import { beforeEach, expect, test, vi } from 'vitest';
import { FakeWindow, fakeShell, made, resetFakeShell } from '../../test/support/fake-shell';
import { roomControllerEvent } from '../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { appState, STATE } from '../base/store/state-hub';
import { studentAppConfig } from '../config';
import { windowAdapter } from '../home/home-windows';
import { doubleCloud, localLoadManager } from '../network';
import { desktop } from '../shell';
import { CLOSE_WANTED, ExitRoomType, IEntryEnum, IUpdateStatus, RoomType } from '../vocabulary';
import { modal } from '../windows/overlays/dialog';
import { toast } from '../windows/overlays/toast';
import { appManager, connectClassroom, EV2AppInit } from './index';
import type { ClassroomNeighbours } from './rooms/neighbours';

const blockers = vi.hoisted(() => ({ active: 0 }));
vi.mock('../shell', async () => {
  const { fakeShell } = await import('../../test/support/fake-shell');
  const blockDisplaySleep = () => {
    blockers.active++;
    return () => void blockers.active--;
  };
  const showErrorBox = vi.fn(async () => {});
  return { ...fakeShell, desktop: { blockDisplaySleep, showErrorBox, has: vi.fn(() => true) } };
});
vi.mock('../monitoring/reports/reports');
vi.mock('../monitoring/senders/apm');
vi.mock('../monitoring/uploads/log-archives', () => ({ loggerHelper: { _exit: async () => {} } }));
vi.mock('../settings/gray-control');

const LIVE = 'https://velmora-class.example/room?lessonId=7&courseId=8';
const AI = 'https://velmora-class.example/room?lessonId=9&ai=1&isTeacher=1';

const checkUpdate = vi.fn<ClassroomNeighbours['checkUpdate']>();
connectClassroom({ checkUpdate });
appManager.bindEvent();

let home: FakeWindow;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.now() + 3_600_000 });
  resetFakeShell();
  studentAppConfig._bootstrap();
  appState.reset();
  home = new FakeWindow();
  made.windows.push(home);
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue(home);
  checkUpdate.mockResolvedValue({ IS_UPDATE: 0 });
  vi.spyOn(doubleCloud, 'getCourseRules').mockResolvedValue(true);
  vi.spyOn(doubleCloud, 'removeCourseRules').mockReturnValue();
});

const openRooms = () => made.windows.filter(window => window !== home && !window.isDestroyed);

async function enter(url = LIVE): Promise<FakeWindow> {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: url }]);
  await vi.advanceTimersByTimeAsync(0);
  const room = made.windows.at(-1)!;
  room.page.emit('dom-ready');
  return room;
}

test('the room comes into sight with its page, and only then the home page goes', async () => {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE }]);
  await vi.advanceTimersByTimeAsync(0);
  const [room] = openRooms();
  expect([room!.isVisible(), home.isVisible()]).toEqual([false, true]);
  let draw = () => {};
  room!.page.answer = () => new Promise<void>(resolve => (draw = resolve));
  room!.page.emit('dom-ready');
  expect([room!.isVisible(), home.isVisible(), blockers.active]).toEqual([true, true, 1]);
  await vi.advanceTimersByTimeAsync(0);
  expect(home.isVisible()).toBe(true);
  draw();
  await vi.advanceTimersByTimeAsync(0);
  expect(home.isVisible()).toBe(false);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.MIX_ROOM_LIVE);
  room!.close();
});

test('a room that is left while it comes into sight does not take the home page along', async () => {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE }]);
  await vi.advanceTimersByTimeAsync(0);
  const room = openRooms()[0]!;
  let draw = () => {};
  room.page.answer = () => new Promise<void>(resolve => (draw = resolve));
  room.page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(0);
  // Its pages still save what they have.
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

test.each<[string, (room: FakeWindow) => unknown]>([
  ['the page asks', leaveByPage],
  ['the page asks twice', () => Promise.all([leaveByPage(), leaveByPage()])],
  ['the window is closed', room => room.close()],
])('back on the home page with nothing left behind: %s', async (_how, leave) => {
  const room = await enter();
  const goesOn = vi.spyOn(localLoadManager, '_start');
  EV2AppInit.mainManager!.addBrowserView({ name: 'room', url: 'https://velmora-class.example/room' });
  await leave(room);
  await vi.advanceTimersByTimeAsync(0);
  expect(openRooms()).toEqual([]);
  expect(home.isVisible()).toBe(true);
  expect(made.views.every(view => view.isDestroyed)).toBe(true);
  expect(blockers.active).toBe(0);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
  expect(goesOn).toHaveBeenCalled();
});

test.each<[string, (room: FakeWindow) => unknown]>([
  [
    'its page asks',
    ({ id }) =>
      appManager.entryHandle(IEntryEnum.ExitRoomEntry, { from: ExitRoomType.fromActionV1, options: [id] }),
  ],
  ['the window is closed', room => room.close()],
])('an older class is left once, and its rules with it: %s', async (_how, leave) => {
  vi.mocked(doubleCloud.removeCourseRules).mockClear();
  const told: string[] = [];
  for (const event of [IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, IAppGlobalEventEnumV2.APP_CLASSEXIT]) {
    globalEventHub.on(event, () => told.push(event));
  }
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [
    home.id,
    'https://velmora-class.example/live?lessonId=7',
  ]);
  await vi.advanceTimersByTimeAsync(0);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.SAN_LIVE);
  await leave(openRooms()[0]!);
  await vi.advanceTimersByTimeAsync(1);
  expect([openRooms(), home.isVisible(), blockers.active]).toEqual([[], true, 0]);
  expect(doubleCloud.removeCourseRules).toHaveBeenCalledTimes(1);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
  expect(told).toEqual(['APP_BEFORE_CLASSEXIT', 'CLASS_EXIT']);
});

test('who leaves a class and opens the next while his home page comes up keeps the next one', async () => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  let comesUp = () => {};
  vi.spyOn(home, 'whenShown').mockReturnValueOnce(new Promise(resolve => (comesUp = resolve)));
  await leaveByPage();
  const next = await enter(AI);
  expect(room.isDestroyed).toBe(true);
  comesUp();
  await vi.advanceTimersByTimeAsync(0);
  expect(next.isDestroyed).toBe(false);
  next.close();
});

const click = (enter = LIVE) => appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter }]);

test('who comes home and clicks at once reads that he is heard, and is in the class when it is time', async () => {
  const told = vi.spyOn(toast, 'create').mockResolvedValue(undefined);
  const room = await enter();
  await vi.advanceTimersByTimeAsync(1000);
  // Home is in front while the room still ends its pages.
  room.on('close', () => void click());
  room.close();
  await vi.advanceTimersByTimeAsync(1000);
  await click(AI);
  expect(told.mock.calls.map(([, { duration }]) => duration)).toEqual([4000, 3000]);
  expect(openRooms()).toEqual([]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(openRooms().map(({ page }) => page.url)).toEqual([AI]);
  openRooms()[0]!.close();
});

test('a double click enters once, also for those who leave soon', async () => {
  const told = vi.spyOn(toast, 'create').mockClear();
  await click();
  await click();
  await vi.advanceTimersByTimeAsync(1000);
  await click();
  openRooms()[0]!.close();
  await vi.advanceTimersByTimeAsync(20_000);
  expect([openRooms(), told.mock.calls]).toEqual([[], []]);
});

test.each([
  ['leads on as soon as it is there', false, [AI]],
  ['… and is left meanwhile', true, []],
])('a class that %s', async (_what, isLeft, rooms) => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(1000);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI, switchRoom: true }]);
  if (isLeft) room.close();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(openRooms().map(({ page }) => page.url)).toEqual(rooms);
  for (const open of openRooms()) open.close();
});

function slowService(): void {
  const late = <T>(answer: T) => new Promise<T>(resolve => setTimeout(resolve, 4000, answer));
  vi.mocked(doubleCloud.getCourseRules).mockImplementation(() => late(true));
  checkUpdate.mockImplementation(() => late({ IS_UPDATE: 0 }));
}

test('who clicks again while the service is slow gets one room, and keeps it', async () => {
  slowService();
  await click();
  await vi.advanceTimersByTimeAsync(6000);
  await click();
  await vi.advanceTimersByTimeAsync(3000);
  const [room] = openRooms();
  room!.page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(20_000);
  expect([room!.isDestroyed, openRooms().length]).toEqual([false, 1]);
  room!.close();
});

test('who turns to a downloaded film while the service is slow gets it', async () => {
  slowService();
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE }]);
  await vi.advanceTimersByTimeAsync(6000);
  const film = 'vedozeroz://static/film?f=a.m3u8';
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, film]);
  // Meanwhile the service has answered for the class.
  await vi.advanceTimersByTimeAsync(3000);
  expect(openRooms().map(({ page }) => page.url)).toEqual([film]);
  openRooms()[0]!.close();
});

test('who turns to an older classroom while the service is slow gets the host object that it calls', async () => {
  slowService();
  await click();
  await vi.advanceTimersByTimeAsync(6000);
  const older = { enter: 'https://velmora-class.example/older', sanLive: 1 };
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, older]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(openRooms().map(({ options }) => options.bridge?.name)).toEqual(['bwSanlive']);
  openRooms()[0]!.close();
});

test('an update that is skipped on the way leads on into the class, and is not asked about again', async () => {
  checkUpdate.mockResolvedValue({ IS_UPDATE: 1 });
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(openRooms()).toEqual([]);
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_UPDATE, { type: IUpdateStatus.OPEN });
  await vi.advanceTimersByTimeAsync(1000);
  const skip = async () => {
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_UPDATE, { type: IUpdateStatus.IGNORE });
    await vi.advanceTimersByTimeAsync(0);
  };
  await skip();
  expect(openRooms()).toHaveLength(1);
  openRooms()[0]!.close();
  // The next one is skipped at home.
  await skip();
  expect(openRooms()).toEqual([]);
});

test('who leaves before the room has drawn anything stays at home', async () => {
  const room = await enter();
  await vi.advanceTimersByTimeAsync(1000);
  room.close();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([openRooms(), home.isVisible()]).toEqual([[], true]);
});

test('a crash of several pages at once leads back into the class once', async () => {
  const lost = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  for (const name of ['room', 'courseContainer']) roomControllerEvent.emit('render-process-gone', { name });
  lost.page.emit('process-gone', { reason: 'crashed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(lost.isDestroyed).toBe(true);
  expect(openRooms().map(({ page }) => page.url)).toEqual([LIVE]);
  expect(made.windows).toHaveLength(3);
  openRooms()[0]!.close();
});

test('another class takes the place of the open one, also one that opens without being checked', async () => {
  const before = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  home.hide();
  const shown = vi.spyOn(home, 'show');
  const seenAfter = new Promise(resolve =>
    before.on('close', () => resolve(openRooms().filter(room => room !== before && room.isVisible()).length)),
  );
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI, switchRoom: true }], true);
  await vi.advanceTimersByTimeAsync(0);
  expect(before.isDestroyed).toBe(true);
  expect(await seenAfter).toBe(1);
  expect(openRooms().map(({ page }) => page.url)).toEqual([AI]);
  expect(shown).not.toHaveBeenCalled();
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.AI);
  openRooms()[0]!.close();
});

/** The wishes to close the window come so many milliseconds after each other; the page is asked for the nth time. */
test.each<[what: string, page: (nth: number) => unknown, wishes: number[], isOpen: boolean]>([
  ['asks the student itself', () => false, [0], true],
  ['… who holds the key', nth => nth > 1, [0, 300, 300, 300], true],
  ['… who closes it again while he is asked', nth => nth > 1, [0, 3000], false],
  ['… who stays each time, by slips of the hand', () => false, [0, 1500, 1500, 1500], true],
  ['says no whatever he does', () => false, [0, 1100, 1100, 1100, 1100], false],
  [
    'is busy for five seconds',
    nth => new Promise(resolve => setTimeout(resolve, 5000, nth > 1)),
    [0, 2000, 2000],
    true,
  ],
  ['has nothing to ask', () => true, [0], false],
  ['hangs', () => new Promise(() => {}), [0], false],
  ['has died', () => Promise.reject(new Error('crashed')), [0], false],
])('the cross of a window whose page %s', async (_what, answer, wishes, isOpen) => {
  const room = await enter();
  let asked = 0;
  room.page.answer = script => (script.includes(CLOSE_WANTED) ? answer(++asked) : undefined) as never;
  for (const pause of wishes) {
    await vi.advanceTimersByTimeAsync(pause);
    room.closeForUser();
  }
  await vi.advanceTimersByTimeAsync(10_000);
  expect([!room.isDestroyed, home.isVisible()]).toEqual([isOpen, !isOpen]);
  room.close();
});

test('the cross of a window whose page is still on its way closes it', async () => {
  const room = await enter();
  Object.assign(room.page, { isLoading: true, answer: () => new Promise(() => {}) });
  room.closeForUser();
  await vi.advanceTimersByTimeAsync(1000);
  expect([room.isDestroyed, home.isVisible()]).toEqual([true, true]);
});

test('a room that hangs asks once whether to enter again: its own buttons do nothing', async () => {
  const asked = vi.spyOn(modal, 'create').mockResolvedValue(undefined);
  const room = await enter();
  EV2AppInit.mainManager!.addBrowserView({ name: 'room', url: 'https://velmora-class.example/room' });
  for (const page of [room.page, made.views.at(-1)!.page]) page.emit('unresponsive');
  await vi.advanceTimersByTimeAsync(0);
  expect(asked.mock.calls.map(([, { title }]) => title)).toEqual(['教室没有反应了']);
  room.close();
});

test('a clock that is set back while the question is open keeps nobody in his room', async () => {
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

const FILM = 'vedozeroz://static/film?f=a.m3u8';
const ROOMS: Record<string, { request: unknown; address: string }> = {
  'a class': { request: { enter: LIVE }, address: LIVE },
  'an older class': {
    request: 'https://velmora-class.example/live?lessonId=7',
    address: 'https://velmora-class.example/live',
  },
  'a downloaded lesson': {
    request: { offline: true, url: 'file:///room/room.html', id: '3', uid: '9' },
    address: 'vedozeroz://static/room/room.html',
  },
  'an older film': { request: FILM, address: FILM },
};
const PAIRS = Object.keys(ROOMS).flatMap(from => Object.keys(ROOMS).map(to => [from, to] as const));

test.each(PAIRS)('from %s to %s: one room at a time, and the way home from it', async (from, to) => {
  for (const name of [from, to]) {
    await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, ROOMS[name]!.request]);
    await vi.advanceTimersByTimeAsync(6000);
  }
  const [room, ...others] = openRooms();
  expect([room!.page.url, others]).toEqual([expect.stringContaining(ROOMS[to]!.address), []]);
  expect([room!.isVisible(), home.isVisible(), blockers.active]).toEqual([true, false, 1]);
  await leaveByPage();
  await vi.advanceTimersByTimeAsync(0);
  expect([openRooms(), home.isVisible(), blockers.active]).toEqual([[], true, 0]);
});

test.each(Object.keys(ROOMS))('%s that takes its time is covered by the splash', async name => {
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, ROOMS[name]!.request]);
  await vi.advanceTimersByTimeAsync(500);
  const room = openRooms()[0]!;
  expect(room.views).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(room.views.map(({ page }) => page.url)).toEqual([expect.stringContaining('loading/index.html')]);
  room.close();
});

test('a downloaded lesson whose page has died leaves the student at home', async () => {
  const { request } = ROOMS['a downloaded lesson']!;
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, request]);
  await vi.advanceTimersByTimeAsync(6000);
  openRooms()[0]!.page.emit('process-gone', { reason: 'crashed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect([openRooms(), home.isVisible()]).toEqual([[], true]);
});

test('who quits while he is led from one class to another has quit', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  slowService();
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: `${LIVE}&next=1` }]);
  await vi.advanceTimersByTimeAsync(1000);
  const isQuitting = vi.spyOn(fakeShell.application, 'isQuitting', 'get').mockReturnValue(true);
  for (const window of [...made.windows]) window.close();
  await vi.advanceTimersByTimeAsync(20_000);
  isQuitting.mockRestore();
  expect(made.windows.every(({ isDestroyed }) => isDestroyed)).toBe(true);
});

test.each<[string, () => unknown]>([
  ['is lost', () => roomControllerEvent.emit('render-process-gone', { name: 'room' })],
  ['asks to leave', leaveByPage],
])('a page that %s while its class gives way to the next one costs nothing', async (_what, happen) => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const slowly = vi.spyOn(FakeWindow.prototype, 'whenShown');
  slowly.mockImplementation(() => new Promise(resolve => setTimeout(resolve, 500)));
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: AI, switchRoom: true }]);
  await happen();
  await vi.advanceTimersByTimeAsync(2000);
  slowly.mockRestore();
  expect([openRooms().map(({ page }) => page.url), home.isVisible()]).toEqual([[AI], false]);
  openRooms()[0]!.close();
});

test('an older classroom after a class gets the host object that it calls, also when it opens anew', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const older = { enter: 'https://velmora-class.example/older', switchRoom: true, sanLive: 1 };
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [older]);
  await vi.advanceTimersByTimeAsync(6000);
  const [first] = openRooms();
  roomControllerEvent.emit('render-process-gone', { name: 'mainWindow' });
  await vi.advanceTimersByTimeAsync(1000);
  const [second] = openRooms();
  expect([first, second].map(room => room!.options.bridge?.name)).toEqual(['bwSanlive', 'bwSanlive']);
  expect(second).not.toBe(first);
  second!.close();
});

test('a page that only leads on to another class leaves its own first', async () => {
  const before = await enter();
  await vi.advanceTimersByTimeAsync(6000);
  const leaving = vi.fn();
  globalEventHub.once(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, leaving);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [JSON.stringify({ enter: AI })]);
  await vi.advanceTimersByTimeAsync(0);
  expect([before.isDestroyed, leaving.mock.calls.length]).toEqual([true, 1]);
  expect(openRooms().map(({ page }) => page.url)).toEqual([AI]);
  openRooms()[0]!.close();
});

test.each([{ switchRoom: true }, { enter: 'x' }, 'https://velmora-class.example/live'])(
  'a class goes on when its page leads on to nowhere: %j',
  async asked => {
    const room = await enter();
    await vi.advanceTimersByTimeAsync(6000);
    await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [asked]);
    await vi.advanceTimersByTimeAsync(0);
    expect([openRooms(), home.isVisible()]).toEqual([[room], false]);
    expect(appState.getState(STATE.ROOM.LESSON_ID)).toBe('7');
    room.close();
  },
);

test('a class that the service refuses leaves no trace', async () => {
  vi.mocked(doubleCloud.getCourseRules).mockRejectedValue(new Error('net::ERR_INTERNET_DISCONNECTED'));
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { enter: LIVE }]);
  await vi.advanceTimersByTimeAsync(0);
  expect([openRooms(), home.isVisible(), blockers.active]).toEqual([[], true, 0]);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
});

test.each([
  ['the service refuses', { enter: LIVE }, '请检查网络'],
  ['the link leads nowhere', { enter: 'class.example/room' }, '没有找到这间教室'],
  ['the lesson has no page', { offline: true, url: 5 }, '教室没能打开'],
])('who is not let in reads why: %s', async (_reason, request, sentence) => {
  vi.mocked(doubleCloud.getCourseRules).mockResolvedValue(false);
  const told = vi.spyOn(toast, 'create').mockResolvedValue(undefined);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, request]);
  await vi.advanceTimersByTimeAsync(0);
  expect(told.mock.lastCall?.[1]).toMatchObject({ msg: expect.stringContaining(sentence) });
});

test.each([true, false])(
  'a request without an address is told, with a box of the system: %s',
  async hasBox => {
    vi.mocked(desktop.has).mockReturnValue(hasBox);
    const box = vi.mocked(desktop.showErrorBox).mockClear();
    const toasts = vi.spyOn(toast, 'create').mockClear().mockResolvedValue(undefined);
    await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [home.id, { sanLive: 1 }]);
    await vi.advanceTimersByTimeAsync(0);
    const told = hasBox ? box.mock.lastCall?.[1] : toasts.mock.lastCall?.[1].msg;
    expect([told, home.isVisible()]).toEqual([expect.stringContaining('请退出重新进入'), true]);
  },
);

test('a refused switch of rooms ends in front of the home page', async () => {
  await enter();
  await vi.advanceTimersByTimeAsync(6000);
  vi.mocked(doubleCloud.getCourseRules).mockResolvedValue(false);
  await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [{ enter: LIVE, switchRoom: true }]);
  await vi.advanceTimersByTimeAsync(0);
  expect(openRooms()).toEqual([]);
  expect([home.isVisible(), blockers.active]).toEqual([true, 0]);
});
