import { beforeEach, expect, test, vi } from 'vitest';
import { EventLog } from '../log/logger';
import { GlobalEventManager } from './event-bus';

const errorSpy = vi.spyOn(EventLog, 'error');
vi.spyOn(EventLog, 'debug').mockImplementation(() => {});
beforeEach(() => {
  errorSpy.mockReset().mockImplementation(() => {});
});

test('listeners receive only events of their own namespace, in the order of registration', () => {
  const bus = new GlobalEventManager();
  const received: string[] = [];
  bus.namespace('lcs').on('X', value => received.push(`first ${value}`));
  bus.namespace('lcs').on('X', value => received.push(`second ${value}`));
  bus.namespace('signal').on('X', () => received.push('signal'));
  bus.namespace().on('X', () => received.push('plain'));
  expect(bus.namespace('signal').namespace('lcs').emit('X', 5)).toBe(true);
  expect(bus.namespace('lcs').emit('Y')).toBe(false);
  expect(received).toEqual(['first 5', 'second 5']);
  bus.namespace().emit('lcs::X', 6);
  expect(received).toHaveLength(4);
});

test('adding a listener again has no effect, until it was removed or its once() call has happened', () => {
  const room = new GlobalEventManager().namespace('room');
  const listener = vi.fn();
  room.on('X', listener);
  room.on('X', listener);
  room.once('X', listener);
  room.emit('X');
  expect(listener).toHaveBeenCalledTimes(1);
  room.off('X', listener);
  room.once('X', listener);
  room.emit('X');
  room.emit('X');
  expect(listener).toHaveBeenCalledTimes(2);
  room.on('X', listener);
  room.emit('X');
  expect(listener).toHaveBeenCalledTimes(3);
});

test('listeners that are added or removed during an emit count from the next emit on', () => {
  const bus = new GlobalEventManager().namespace('global');
  const late = vi.fn();
  const removed = vi.fn();
  bus.on('X', () => {
    bus.once('X', late);
    bus.off('X', removed);
  });
  bus.on('X', removed);
  bus.emit('X');
  expect([late.mock.calls.length, removed.mock.calls.length]).toEqual([0, 1]);
  bus.emit('X');
  expect([late.mock.calls.length, removed.mock.calls.length]).toEqual([1, 1]);
});

test('a once() listener is called once, even if another listener emits the event again', () => {
  const room = new GlobalEventManager().namespace('room');
  const listener = vi.fn();
  let isFirstCall = true;
  room.on('X', () => {
    if (!isFirstCall) return;
    isFirstCall = false;
    room.emit('X');
  });
  room.once('X', listener);
  room.emit('X');
  expect(listener).toHaveBeenCalledTimes(1);
});

test('a listener that throws ends emit(), but not emitAsync()', async () => {
  const bus = new GlobalEventManager().namespace('room');
  const received: number[] = [];
  bus.on('X', () => received.push(1));
  bus.on('X', async () => {
    received.push(2);
    throw new Error('later');
  });
  bus.on('X', () => {
    throw new Error('at once');
  });
  bus.on('X', async () => {
    await Promise.resolve();
    received.push(4);
  });
  await bus.emitAsync('X');
  expect(received).toEqual([1, 2, 4]);
  expect(errorSpy.mock.calls.map(([text]) => text)).toEqual([
    'Async event handler error for room::X:',
    'Async event handler error for room::X:',
  ]);

  bus.removeAllListeners('X');
  bus.on('X', () => {
    throw new Error('at once');
  });
  bus.on('X', () => received.push(5));
  expect(bus.emit('X')).toBeUndefined();
  expect(received).toEqual([1, 2, 4]);
  expect(errorSpy).toHaveBeenLastCalledWith('事件触发异常：X', expect.any(Error));
});

test('removeAllListeners removes only the listeners of its event or its namespace', () => {
  const bus = new GlobalEventManager();
  const [room, roomController] = [bus.namespace('room'), bus.namespace('roomController')];
  const listener = vi.fn();
  for (const space of [room, roomController])
    for (const eventName of ['X', 'Y']) space.on(eventName, listener);
  room.removeAllListeners('X');
  expect([room.emit('X'), room.emit('Y')]).toEqual([false, true]);
  room.removeAllListeners();
  expect([room.emit('Y'), roomController.emit('X')]).toEqual([false, true]);
});
