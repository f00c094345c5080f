import { expect, test, vi } from 'vitest';
import { APP_STATE_DEFAULT_VALUES, memoryKeyMapping, STATE, StateManager, stateKeyOf } from './state-hub';

const makeHub = () =>
  new StateManager({ initialState: { 'room.lessonId': 0, 'room.options': {}, 'app.time.diff': 0 } });

test('a subtree key reads everything below it, and only that', () => {
  const hub = new StateManager({ initialState: APP_STATE_DEFAULT_VALUES });
  expect(hub.getState(STATE.APP.TIME)).toEqual({
    'app.time.mediaSyncTime': { timeStamp: 0, ntpOffset: 0 },
    'app.time.serverDiffTime': 0,
    'app.time.ntpDiffTime': 0,
    'app.time.diffTimeStatus': 'unknown',
  });
  hub.setState('user.settings', 1);
  expect(Object.keys(hub.getState(STATE.USER.SETTING))).toHaveLength(6);
  expect(hub.getState('nothing.')).toEqual({});
  expect([hub.hasState('nothing.'), hub.hasState('user.'), hub.hasState('user.cookie')]).toEqual([
    false,
    true,
    true,
  ]);
});

test('setState calls the listeners of the key, then those of its subtrees, even if one throws', () => {
  const logError = vi.spyOn(console, 'error').mockImplementation(() => {});
  const hub = makeHub();
  const received: unknown[] = [];
  hub.onStateChange('room.', (...change) => received.push(['room.', ...change]));
  hub.onStateChange('room.lessonId', () => {
    throw new Error('broken');
  });
  const stop = hub.onStateChange('room.lessonId', (...change) => received.push(['key', ...change]));
  hub.setState('room.lessonId', 5);
  stop();
  hub.setState('room.lessonId', 5);
  expect(received).toEqual([
    ['key', 5, 0, 'room.lessonId'],
    ['room.', 5, 0, 'room.lessonId'],
    ['room.', 5, 5, 'room.lessonId'],
  ]);
  expect(logError).toHaveBeenCalledWith(
    'Error in state change listener for key "room.lessonId":',
    expect.any(Error),
  );
  vi.restoreAllMocks();
});

test('setStates writes a subtree from a record, and changes nothing if one value is invalid', () => {
  const hub = makeHub();
  hub.setStates({ 'app.time.': { diff: 5, status: 'ok' }, plain: 1 });
  expect(hub.getState('app.time.')).toEqual({ 'app.time.diff': 5, 'app.time.status': 'ok' });
  expect(() => hub.setStates({ plain: 2, 'app.time.': 5 })).toThrow('实际类型: number');
  expect(() => hub.setState('app.time.', {})).toThrow('setState 不支持前缀格式的键 "app.time."');
  expect(hub.getState('plain')).toBe(1);
});

test('onStatesChange reports changes of the same turn together, each with its last two values', async () => {
  const hub = makeHub();
  const handler = vi.fn();
  const stop = hub.onStatesChange(['room.lessonId', 'app.'], handler);
  for (const lessonId of [1, 2, 3]) hub.setState('room.lessonId', lessonId);
  hub.setState('app.time.diff', 9);
  stop();
  hub.setState('room.lessonId', 4);
  await vi.waitFor(() => expect(handler).toHaveBeenCalled());
  expect(handler.mock.calls).toEqual([
    [{ 'room.lessonId': { newValue: 3, oldValue: 2 }, 'app.': { newValue: 9, oldValue: 0 } }],
  ]);
});

test('reset restores initial values, and keeps listeners and other values only if it is told to', () => {
  const hub = makeHub();
  const handler = vi.fn();
  hub.onStateChange('room.lessonId', handler);
  const change = () => hub.setStates({ 'room.lessonId': 7, 'room.lectureInfo': 'kept' });

  change();
  hub.reset(['room.lessonId', 'room.lectureInfo'], true);
  expect(hub.getState('room.')).toEqual({
    'room.lessonId': 0,
    'room.options': {},
    'room.lectureInfo': 'kept',
  });
  expect(handler).toHaveBeenCalledTimes(2);

  change();
  hub.reset();
  expect(hub.getStateKeys()).toEqual(['room.lessonId', 'room.options', 'app.time.diff']);
  hub.setState('room.lessonId', 8);
  expect(handler).toHaveBeenCalledTimes(3);
});

test('stateKeyOf translates the old names of states, and returns unknown names unchanged', () => {
  expect(stateKeyOf('media_time')).toBe('app.time.mediaSyncTime');
  expect([stateKeyOf('tel'), stateKeyOf('toString')]).toEqual(['tel', 'toString']);
  expect(Object.keys(memoryKeyMapping)).toHaveLength(33);
});
