import { expect, test } from 'vitest';
import type { Host } from './host';
import { WindowPlacer } from './window-placer';

test('a page that is not as large as its window yet makes neither the window nor its views jump', async () => {
  const placed: object[] = [];
  const send = async (method: string, { bounds }: { bounds?: object }) => {
    if (method === 'Browser.setWindowBounds') placed.push(bounds!);
    return { bounds: { windowState: 'normal' } };
  };
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => true },
    session: { send },
    call: async () => {},
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, true);
  const outer = { x: 0, y: 0, width: 1500, height: 900 };
  placer.want({ bounds: outer, mode: 'normal' });
  await expect.poll(() => placed.length).toBe(1);

  const tell = (width: number, height: number) =>
    placer.read({ is: 'changed', inner: [width, height], outer });
  expect(await tell(1070, 680)).toBeNull();
  expect(await tell(1500, 900)).toMatchObject({ bounds: outer, content: { width: 1500, height: 900 } });
  expect(placed).toHaveLength(1);
});
