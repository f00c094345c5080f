import { expect, test, vi } from 'vitest';
import type { RoomHost } from '../kernel/host';
import { besideOf, NOWHERE, OverlayAreas } from './areas';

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
  let resized = () => {};
  vi.stubGlobal('addEventListener', (_name: string, listener: () => void) => {
    resized = listener;
  });
  const host = { invokeMethod: { getContentSize: async () => ({ data }) } } as unknown as RoomHost;
  const areas = new OverlayAreas(host);
  expect(await areas.wholeWindow()).toMatchObject({ width: 1070, height: 680 });
  data = [1920, 1080];
  resized();
  expect(await areas.wholeWindow()).toMatchObject({ width: 1920, height: 1080 });
});
