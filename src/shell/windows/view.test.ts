import { expect, test } from 'vitest';
import { resized } from './view';

const before = { width: 1000, height: 500 };
const after = { width: 1200, height: 400 };
const view = { x: 100, y: 50, width: 500, height: 250 };

test.each([
  ['stays when nothing was asked for', {}, view],
  [
    'grows and shrinks by the change',
    { width: true, height: true },
    { x: 100, y: 50, width: 700, height: 150 },
  ],
  [
    'keeps its proportion to the window',
    { horizontal: true, vertical: true },
    { x: 120, y: 40, width: 600, height: 200 },
  ],
  [
    'keeps its proportion when both were asked for',
    { width: true, height: true, horizontal: true, vertical: true },
    { x: 120, y: 40, width: 600, height: 200 },
  ],
])('a view %s', (_name, follow, expected) => {
  expect(resized(view, follow, before, after)).toEqual(expected);
});

test('a view never gets a negative size', () => {
  expect(resized(view, { width: true }, before, { width: 100, height: 500 }).width).toBe(0);
});
