import { expect, test } from 'vitest';
import { clampSize, clipToWindow } from './geometry';

const NO_LIMIT = { width: 0, height: 0 };
const WINDOW = { width: 800, height: 600 };

test('clampSize keeps a size within its limits, and within the largest that an engine can take', () => {
  const min = { width: 400, height: 300 };
  expect(clampSize({ width: 1, height: 1e300 }, { min, max: WINDOW })).toEqual({ width: 400, height: 600 });
  expect(clampSize(WINDOW, { min: { width: 1e12, height: 0 }, max: NO_LIMIT })).toEqual({
    width: 8192,
    height: 600,
  });
  expect(clampSize({ width: Number.NaN, height: Number.POSITIVE_INFINITY }, { min, max: NO_LIMIT })).toEqual({
    width: 0,
    height: 8192,
  });
});

test.each([
  [
    [0, 0, 800, 600],
    [0, 0, 800, 600],
  ],
  [
    [700, -50, 200, 100],
    [700, 0, 100, 50],
  ],
  [
    [10, 10, 1e12, 1e12],
    [10, 10, 790, 590],
  ],
  [
    [5000, 1e12, 10, 10],
    [799, 599, 1, 1],
  ],
])('a picture of the area %j shows the part %j of the window', ([x, y, width, height], expected) => {
  const part = clipToWindow({ x: x!, y: y!, width: width!, height: height! }, WINDOW);
  expect([part.x, part.y, part.width, part.height]).toEqual(expected);
});
