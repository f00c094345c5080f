import { expect, test } from 'vitest';
import { SizeGuard } from './size-guard';

const createView = (width: number) => ({ id: 1, bounding: { x: 0, y: 0, width, height: width } });

test('while a change of size is under way, only the last one requested waits for it', async () => {
  const widths: number[] = [];
  const answerCallbacks: (() => void)[] = [];
  const guard = new SizeGuard(({ bounding }) => {
    widths.push(bounding.width);
    return new Promise(resolve => answerCallbacks.push(() => resolve({ errNo: 0 })));
  });
  const firstChange = guard.change('setDefaultSizeBrowserView', createView(1));
  const droppedChange = guard.change('setDefaultSizeBrowserView', createView(2));
  const lastChange = guard.change('setMiniSizeBrowserView', createView(0));
  expect(await droppedChange).toBeUndefined();
  answerCallbacks[0]!();
  expect(await firstChange).toBe(true);
  await expect.poll(() => widths).toEqual([1, 0]);
  answerCallbacks[1]!();
  expect(await lastChange).toBe(true);
});

test('a client that fails does not block the next change', async () => {
  const guard = new SizeGuard(() => Promise.reject(new Error('gone')));
  expect(await guard.change('setDefaultSizeBrowserView', createView(1))).toBe(true);
  expect(await guard.change('setMiniSizeBrowserView', createView(0))).toBe(true);
});
