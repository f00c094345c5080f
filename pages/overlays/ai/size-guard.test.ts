import { expect, test } from 'vitest';
import { SizeGuard } from './size-guard';

const view = (width: number) => ({ id: 1, bounding: { x: 0, y: 0, width, height: width } });

test('while a change of size is under way, only the last one requested waits for it', async () => {
  const widths: number[] = [];
  const answers: (() => void)[] = [];
  const guard = new SizeGuard(({ bounding }) => {
    widths.push(bounding.width);
    return new Promise(resolve => answers.push(() => resolve({ errNo: 0 })));
  });
  const first = guard.change('setDefaultSizeBrowserView', view(1));
  const dropped = guard.change('setDefaultSizeBrowserView', view(2));
  const last = guard.change('setMiniSizeBrowserView', view(0));
  expect(await dropped).toBeUndefined();
  answers[0]!();
  expect(await first).toBe(true);
  await expect.poll(() => widths).toEqual([1, 0]);
  answers[1]!();
  expect(await last).toBe(true);
});

test('a client that fails does not block the next change', async () => {
  const guard = new SizeGuard(() => Promise.reject(new Error('gone')));
  expect(await guard.change('setDefaultSizeBrowserView', view(1))).toBe(true);
  expect(await guard.change('setMiniSizeBrowserView', view(0))).toBe(true);
});
