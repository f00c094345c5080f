import { expect, test } from 'vitest';
import type { ShellPage } from '../pages/page';
import type { Placement } from './host-page';
import { ShellView } from './view';
import type { ShellWindow, WindowOwner } from './window';
import { WindowViews } from './window-views';

test('a view that fills its window is placed without a size, in case the known window size is too small', async () => {
  const placements = new Map<number, Placement>();
  const host = {
    call: async (_name: 'place', pageId: number, placement: Placement) => placements.set(pageId, placement),
  };
  const owner = { findSeat: async () => ({ host }), seatView() {}, parkView() {} };
  const fakePage = (id: number) => ({ id, zoomFactor: 1, checkAlive() {}, isFocused: () => false });
  const size = { width: 1024, height: 768 };
  const window = { page: fakePage(1), getContentSize: () => size };
  const stack = new WindowViews(window as unknown as ShellWindow, owner as unknown as WindowOwner);
  for (const id of [2, 3]) {
    const view = new ShellView(fakePage(id) as unknown as ShellPage, false, {
      onViewChanged() {},
      destroyView() {},
    });
    view.setBounds({ x: 0, y: 0, ...size });
    if (id === 3) view.fillWindow();
    stack.add(view);
  }
  await expect.poll(() => placements.size).toBe(3);
  expect([2, 3].map(id => placements.get(id)!.bounds)).toEqual([{ x: 0, y: 0, ...size }, null]);
});
