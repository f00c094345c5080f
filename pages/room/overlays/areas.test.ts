import { expect, test, vi } from 'vitest';
import type { RoomHost } from '../kernel/host';
import { avoidOverlap, EMPTY_AREA, OverlayAreas } from './areas';

const BOARD = { x: 0, y: 184, width: 230, height: 300 };

test.each([
  ['at the height of the board', BOARD, 470, 230],
  ['below the board', BOARD, 490, 26],
  ['beside the folded board', { ...BOARD, width: 25 }, 470, 26],
  ['without a board', EMPTY_AREA, 470, 26],
])('a tip %s starts where the energy board does not cover it', (_, board, y, x) => {
  const tip = { x: 26, y, width: 500, height: 120 };
  expect(avoidOverlap(board, tip)).toEqual({ ...tip, x });
});

test('after the window was resized, the next overlay fills it', async () => {
  let data = [1070, 680];
  let onResize = () => {};
  vi.stubGlobal('addEventListener', (_name: string, listener: () => void) => {
    onResize = listener;
  });
  const host = { invokeMethod: { getContentSize: async () => ({ data }) } } as unknown as RoomHost;
  const areas = new OverlayAreas(host);
  expect(await areas.getWindowArea()).toMatchObject({ width: 1070, height: 680 });
  data = [1920, 1080];
  onResize();
  expect(await areas.getWindowArea()).toMatchObject({ width: 1920, height: 1080 });
});

test('courseware that had no size yet is measured again', () => {
  let height = 0;
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('window', { scrollX: 0, scrollY: 0 });
  vi.stubGlobal('document', {
    getElementById: () => ({ getBoundingClientRect: () => ({ left: 0, top: 0, width: height * 2, height }) }),
    documentElement: { classList: { contains: () => false } },
  });
  const areas = new OverlayAreas({} as RoomHost);
  expect(areas.getCoursewareArea().height).toBe(0);
  height = 600;
  expect(areas.getCoursewareArea()).toMatchObject({ width: 1200, height: 600 });
});
