import { posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import { isInside } from './allowed-files';

test.each([
  [posix, '/data/lesson', '/data/lesson/a/b.png', true],
  [posix, '/data/lesson', '/data/lesson', true],
  [posix, '/data/lesson', '/data/lessons/b.png', false],
  [posix, '/data/lesson', '/data/lesson/..b.png', true],
  [posix, '/data/lesson', '/data/b.png', false],
  [win32, 'C:\\lesson', 'c:\\lesson\\b.png', true],
  [win32, 'C:\\lesson', 'D:\\b.png', false],
])('isInside finds out whether a path lies in a folder (case %#)', (pathModule, folder, path, isInFolder) => {
  expect(isInside(folder, path, pathModule)).toBe(isInFolder);
});
