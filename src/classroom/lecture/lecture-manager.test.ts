import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appGlobalEvent } from '../../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../../base/events/lifecycle-hub';
import { appState, STATE } from '../../base/store/state-hub';
import { RoomType } from '../../vocabulary';
import type { PermanentStatus } from '../containers/class-containers';
import type { MainWindow } from '../rooms/main-window';
import { LectureManager } from './lecture-manager';
import { createAiRoomConfig, createMixRoomConfig, type LectureOptions } from './room-config';
import { type LectureServices, RoomLecture } from './room-lecture';

vi.mock('../../base/store/local-data', () => ({ localData: { set: vi.fn() } }));

const NO_SOURCES = { containerConfig: [] };
const OPTIONS: LectureOptions = { lessonId: 7, courseConfig: {} };

/** What the services were told, in order. */
let calls: string[];
let finishContainers: (status: PermanentStatus) => void;
const tellRoomPage = vi.fn();
let manager: LectureManager;
let brokenServiceName: string | undefined;

const createService = (name: string) => ({
  _bootstrap() {
    calls.push(`${name}+`);
    if (brokenServiceName === name) throw new Error(`${name} is broken`);
  },
  _start: async () => void calls.push(`${name}!`),
  _stop: () => void calls.push(`${name}-`),
  _whenPermanentInitDone: () => void calls.push(`${name} ready`),
});
const windowOf = (name: string) => ({ name }) as unknown as MainWindow;

beforeEach(() => {
  vi.useFakeTimers();
  calls = [];
  brokenServiceName = undefined;
  const callbacks: ((status: PermanentStatus) => void)[] = [];
  finishContainers = status => callbacks.splice(0).forEach(callback => void callback(status));
  const whenPermanentInitDone = (callback: (status: PermanentStatus) => void) =>
    void callbacks.push(callback);
  const services: LectureServices = {
    socket: createService('socket'),
    signals: createService('signals'),
    bus: createService('bus'),
    containers: { ...createService('containers'), whenPermanentInitDone },
  };
  tellRoomPage.mockClear();
  manager = new LectureManager({
    mixLecture: new RoomLecture('mixRoom', services, options => createMixRoomConfig(options, NO_SOURCES)),
    aiLecture: new RoomLecture('aiRoom', { ...services, aiPlayer: createService('player') }, options =>
      createAiRoomConfig(options, NO_SOURCES),
    ),
    whenPermanentInitDone,
    tellRoomPage,
  });
  appState.setState(STATE.ROOM.ROOM_TYPE, RoomType.MIX_ROOM_LIVE);
});
afterEach(() => {
  vi.useRealTimers();
  appGlobalEvent.removeAllListeners();
  appState.reset([STATE.ROOM.ROOM_TYPE, STATE.ROOM.IS_SWITCH], true);
});

const leaveClass = () => globalEventHub.emit(IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT);

test('a live class connects when its permanent containers are open, and its end stops all services', async () => {
  const onEntered = vi.fn();
  globalEventHub.on(IAppGlobalEventEnumV2.APP_CLASSENTER, onEntered);
  manager._lectureBootstrap(OPTIONS, windowOf('class'));
  manager._lectureStart(OPTIONS);
  expect(onEntered).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(500);
  expect(calls).toEqual(['socket+', 'signals+', 'bus+', 'containers+', 'containers!']);

  finishContainers({ 81: true, 85: false });
  expect(calls.slice(5)).toEqual(['signals ready', 'socket!']);
  const data = { status: 1, data: { 81: true, 85: false } };
  expect(tellRoomPage).toHaveBeenCalledWith({ event: 'INIT_CONTAINER_SETUP', data });

  leaveClass();
  expect(calls.slice(7)).toEqual(['socket-', 'signals-', 'containers-', 'bus-']);
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(0);
});

test('an AI class has a player and connects at once', () => {
  appState.setState(STATE.ROOM.ROOM_TYPE, RoomType.AI);
  manager._lectureBootstrap({}, windowOf('class'));
  manager._lectureStart({});
  expect(calls).toEqual(['socket+', 'signals+', 'bus+', 'player+', 'containers+', 'socket!']);
});

test('a second start from the same window is ignored, and one from another window starts the services', () => {
  const window = windowOf('first');
  expect(manager._lectureBootstrap(OPTIONS, window)).toBe(true);
  expect(manager._lectureBootstrap({ ...OPTIONS, lessonId: 8 }, window)).toBeUndefined();
  expect(calls.filter(line => line === 'socket+')).toHaveLength(1);
  expect(appState.getState(STATE.ROOM.GO_ROOM_OPTIONS)).toEqual(OPTIONS);
  manager._lectureBootstrap(OPTIONS, windowOf('second'));
  expect(calls.filter(line => line === 'socket+')).toHaveLength(2);
});

test('a live class that its page closes and starts again does not become an AI class', () => {
  const window = windowOf('class');
  for (const _ of [1, 2]) {
    manager._lectureBootstrap(OPTIONS, window);
    manager._lectureClose();
  }
  expect(calls.filter(line => line === 'socket+')).toHaveLength(2);
  expect(calls).not.toContain('player+');
});

test('a class that is left right after its start opens no containers', async () => {
  manager._lectureBootstrap(OPTIONS, windowOf('class'));
  leaveClass();
  await vi.advanceTimersByTimeAsync(1000);
  expect(calls).not.toContain('containers!');
});

test('a switch of rooms stops the services, but keeps the room type of the next room', () => {
  manager._lectureBootstrap(OPTIONS, windowOf('class'));
  appState.setState(STATE.ROOM.IS_SWITCH, true);
  leaveClass();
  expect(calls).toContain('socket-');
  expect(appState.getState(STATE.ROOM.ROOM_TYPE)).toBe(RoomType.MIX_ROOM_LIVE);
});

test('services that fail to start are stopped, the page is told, and may try again', () => {
  const window = windowOf('class');
  brokenServiceName = 'bus';
  expect(() => manager._lectureBootstrap(OPTIONS, window)).toThrow('bus is broken');
  expect(calls).toContain('socket-');
  brokenServiceName = undefined;
  expect(manager._lectureBootstrap(OPTIONS, window)).toBe(true);
});

test.each([
  [
    'a recorded lesson',
    { container_conf: { type: 0 }, has_lesson_status: { type: 0 } },
    [false, false, true, 1],
  ],
  ['a half-recorded lesson', { has_lesson_status: { type: 0 } }, [true, false, false, 0]],
  [
    'a live lesson',
    { teacher_streamconf: { type: 0 }, container_conf: { type: 1 } },
    [false, true, false, 0],
  ],
])('the course configuration identifies %s', (_what, courseConfig, expected) => {
  const { isLBP, isLIVE, isREPLAY, isPlayBack } = createMixRoomConfig({ courseConfig }, NO_SOURCES);
  expect([isLBP, isLIVE, isREPLAY, isPlayBack]).toEqual(expected);
});

test('a page may set flags, but not where the lesson lies on the disk', () => {
  const config = createMixRoomConfig({ courseConfig: {}, isAI: true, containerConfig: ['/etc'] }, NO_SOURCES);
  expect(config).toMatchObject({ isAI: true, containerConfig: [] });
});
