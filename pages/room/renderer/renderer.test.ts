import { expect, test, vi } from 'vitest';
import { type FillMode, placeContent } from './fill-mode';
import { LogHistory, NamedLogger } from './named-logger';
import { ReplayEmitter } from './replay-emitter';

const CANVAS = { width: 640, height: 480 };
const LARGE = { width: 1280, height: 720 };

test.each<[FillMode, typeof CANVAS, number[]]>([
  ['fit', LARGE, [0, 60, 640, 360]],
  ['clip', LARGE, [-106.67, 0, 853.33, 480]],
  ['clip', { width: 320, height: 240 }, [0, 60, 640, 360]],
  ['stretch', LARGE, [0, 0, 640, 480]],
  ['none', LARGE, [0, 0, 1280, 720]],
])('fill mode "%s" places content of the size %j', (mode, content, expected) => {
  const { left, bottom, width, height } = placeContent(mode, 0, 0, content, CANVAS);
  expect([left, bottom, width, height].map(value => Math.round(value * 100) / 100)).toEqual(expected);
});

test('an event without a listener is replayed to all later listeners, and a once listener hears only one event', () => {
  const emitter = new ReplayEmitter();
  const [first, second, once] = [vi.fn(), vi.fn(), vi.fn()];
  emitter.emit('error', 1).on('error', first).emit('error', 2).on('error', second).once('error', once);
  emitter.emit('error', 3);
  expect([first, second, once].map(({ mock }) => mock.calls.flat())).toEqual([[1, 2, 3], [1, 3], [1]]);
  emitter.on('error', first).off('error', first).emit('error', 4);
  expect(first.mock.calls.flat()).toEqual([1, 2, 3, 1, 4]);
});

test('the log history keeps the last hundred lines, and is empty after it was disabled', () => {
  const logger = NamedLogger.getInstance('a', { stdout: false });
  expect(NamedLogger.getInstance('a', { stdout: true })).toBe(logger);
  for (let line = 0; line <= 100; line++) logger.log(line);
  const lines = LogHistory.getInstance().get();
  expect([lines.length, lines[0]!.at(-1), lines.at(-1)!.at(-1)]).toEqual([100, 1, 100]);
  LogHistory.getInstance().disable();
  logger.log('unheard');
  expect(LogHistory.getInstance().enable().get()).toEqual([]);
});
