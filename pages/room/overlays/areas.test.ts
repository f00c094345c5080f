import { expect, test, vi } from 'vitest';
import type { RoomHost } from '../kernel/host';

const resized = await vi.hoisted(async () => {
  (await import('../../../test/support/page-globals')).stubPage();
  const listeners: (() => void)[] = [];
  vi.stubGlobal('addEventListener', (name: string, listener: () => void) => {
    if (name === 'resize') listeners.push(listener);
  });
  return () => {
    for (const listener of listeners) listener();
  };
});
const { besideOf, getDefaultBounding, NOWHERE } = await import('./areas');

const BOARD = { x: 0, y: 184, width: 230, height: 300 };

test.each([
  ['covered by the board', BOARD, 470, 230],
  ['below it', BOARD, 490, 26],
  ['beside the folded one', { ...BOARD, width: 25 }, 470, 26],
  ['without a board', NOWHERE, 470, 26],
])('a tip %s begins where it can be read', (_, board, y, x) => {
  const tip = { x: 26, y, width: 500, height: 120 };
  expect(besideOf(board, tip)).toEqual({ ...tip, x });
});

test('the next overlay fills a window that has changed its size', async () => {
  let data = [1070, 680];
  const host = { invokeMethod: { getContentSize: async () => ({ data }) } } as unknown as RoomHost;
  expect(await getDefaultBounding(host)).toMatchObject({ width: 1070, height: 680 });
  data = [1920, 1080];
  resized();
  expect(await getDefaultBounding(host)).toMatchObject({ width: 1920, height: 1080 });
});
