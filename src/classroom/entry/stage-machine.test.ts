import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appGlobalEvent } from '../../base/events/event-bus';
import { IAppGlobalEventEnumV2 as Event, globalEventHub } from '../../base/events/lifecycle-hub';
import { ExitRoomType, IAPPStageEnum, IEntryEnum } from '../../vocabulary';
import { AppBusinessManager } from './stage-machine';

const START = Date.parse('2026-03-01T08:00:00Z');
const ROOM = ['window', { enter: 'https://class.example' }];

const emit = vi.spyOn(globalEventHub, 'emit');
let manager: AppBusinessManager;
const went = vi.fn();
const left = vi.fn();
const lost = vi.fn();

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  manager = new AppBusinessManager({
    goClassRoom: { execute: went },
    exitRoom: { execute: left },
    classLost: lost,
    submodules: [],
    localLoadManager: { _initProtocol: () => {} },
  });
  manager.bindEvent();
});

afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
  appGlobalEvent.removeAllListeners();
});

test.each([
  ['at the same moment', 0, 1],
  ['exactly 5000 ms later', 5000, 1],
  ['5001 ms later', 5001, 2],
  ['after the clock was set back two hours', -7_200_000, 2],
  ['after the clock was set forward two hours', 7_200_000, 2],
])('a second request to go to class, %s', async (_when, elapsed, entered) => {
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM);
  vi.setSystemTime(START + elapsed);
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM);
  expect(went).toHaveBeenCalledTimes(entered);
});

test('two requests in one turn are decided in their order', async () => {
  const both = [ROOM, ['other']].map(args => manager.entryHandle(IEntryEnum.GoClassRoomEntry, args));
  await Promise.all(both);
  expect(went.mock.calls.map(([args]) => args)).toEqual([ROOM]);
});

test('after a crash the room is closed and entered again with its own arguments', async () => {
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM);
  manager.stage(IAPPStageEnum.APP_ENTER_ROOM, { goClassRoomOpt: ROOM, lessonId: '7', courseId: '8' });
  await vi.advanceTimersByTimeAsync(6000);
  went.mockClear();

  globalEventHub.emit(Event.APP_REENTER_ROOM, { doClose: true });
  await vi.advanceTimersByTimeAsync(200);
  expect(left.mock.calls[0]![0]).toEqual({ from: ExitRoomType.fromActionDispatch });
  expect(went).not.toHaveBeenCalled();

  manager.stage(IAPPStageEnum.APP_INDEX_PAGE, { from: 'ExitRoomEntry' });
  expect(went.mock.calls.map(([args]) => args)).toEqual([ROOM]);
  const names = emit.mock.calls.map(([event]) => event);
  expect(names.indexOf(Event.APP_CLASSEXIT)).toBeLessThan(names.lastIndexOf(Event.APP_BEFORE_CLASSENTER));
});

test('a class that dies as soon as it has opened is not entered again, and the student is told', async () => {
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM);
  manager.stage(IAPPStageEnum.APP_ENTER_ROOM, { goClassRoomOpt: ROOM });
  globalEventHub.emit(Event.APP_REENTER_ROOM, { doClose: true });
  await vi.advanceTimersByTimeAsync(200);
  manager.stage(IAPPStageEnum.APP_INDEX_PAGE, { from: 'ExitRoomEntry' });
  await vi.advanceTimersByTimeAsync(0);
  expect([went.mock.calls.length, lost.mock.calls.length]).toEqual([1, 1]);
});

test('only exits that leave the class themselves announce it beforehand', async () => {
  for (const from of Object.values(ExitRoomType)) {
    emit.mockClear();
    await manager.entryHandle(IEntryEnum.ExitRoomEntry, { from });
    const isAnnounced = emit.mock.calls.some(([event]) => event === Event.APP_BEFORE_CLASSEXIT);
    expect([from, isAnnounced]).toEqual([from, /V1|Close/.test(from)]);
  }
});
