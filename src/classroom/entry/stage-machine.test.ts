import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appGlobalEvent } from '../../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { IAPPStageEnum, IEntryEnum } from '../../vocabulary';
import * as refusals from '../rooms/refusals';
import { AppBusinessManager } from './stage-machine';

const START_TIME = Date.parse('2026-03-01T08:00:00Z');
const ROOM_REQUEST = ['window', { enter: 'https://velmora-class.example' }];

let manager: AppBusinessManager;
const enterClass = vi.fn();
const leaveClass = vi.fn();

beforeEach(() => {
  vi.useFakeTimers({ now: START_TIME });
  manager = new AppBusinessManager({
    goClassRoom: { execute: enterClass, isUnderway: true },
    exitRoom: { execute: leaveClass },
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
  ['at the same moment is ignored', 0, 1],
  ['exactly 5000 ms later is ignored', 5000, 1],
  ['5001 ms later is carried out', 5001, 2],
  ['after the clock was set back two hours is carried out', -7_200_000, 2],
  ['after the clock was set forward two hours is carried out', 7_200_000, 2],
])('a second request to go to class %s', async (_when, elapsedMs, entryCount) => {
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM_REQUEST);
  vi.setSystemTime(START_TIME + elapsedMs);
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM_REQUEST);
  expect(enterClass).toHaveBeenCalledTimes(entryCount);
});

test('of two requests to go to class in the same turn only the first is carried out', async () => {
  const requests = [ROOM_REQUEST, ['other']].map(args =>
    manager.entryHandle(IEntryEnum.GoClassRoomEntry, args),
  );
  await Promise.all(requests);
  expect(enterClass.mock.calls.map(([args]) => args)).toEqual([ROOM_REQUEST]);
});

test('after a crash the same class is entered again, unless it has died as soon as it opened', async () => {
  const refuse = vi.spyOn(refusals, 'refuseEntry').mockReturnValue();
  await manager.entryHandle(IEntryEnum.GoClassRoomEntry, ROOM_REQUEST);
  manager.stage(IAPPStageEnum.APP_ENTER_ROOM, { goClassRoomOpt: ROOM_REQUEST });
  const crash = () => {
    globalEventHub.emit(IAppGlobalEventEnumV2.APP_REENTER_ROOM, { doClose: true });
    return vi.advanceTimersByTimeAsync(0);
  };
  await crash();
  expect([enterClass.mock.calls.length, refuse.mock.calls]).toEqual([1, [['lost']]]);
  vi.advanceTimersByTime(6000);
  await crash();
  expect(enterClass.mock.calls.map(([args]) => args)).toEqual([ROOM_REQUEST, ROOM_REQUEST]);
  expect(refuse).toHaveBeenCalledTimes(1);
});
