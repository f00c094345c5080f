import { expect, test } from 'vitest';
import { ZozodAdHostWindowAdaptor } from './container-window';

test('a question whose page comes late, or again, stays below what the teacher has shown since', async () => {
  let layers: string[] = [];
  const browserViewManager = {
    setOpenD3D() {},
    getBrowserViewPageContents: () => ({}),
    setTopBrowserView: async (name: string) => {
      layers = [...layers.filter(layer => layer !== name), name];
    },
  };
  const window = {
    browserViewManager,
    addBrowserView() {},
    checkAlive: (name: string) => layers.includes(name) || name === 'drag',
  };
  const host = new ZozodAdHostWindowAdaptor(window as never, false);
  const show = (name: string) => {
    host.setShown(name, true);
    return host.load({ name } as never);
  };
  layers = ['course', 'choice'];
  await show('course');
  host.setShown('drag', true);
  await show('choice');
  await host.load({ name: 'drag' } as never);
  expect(layers).toEqual(['course', 'drag', 'choice']);
  host.setShown('choice', false);
  await host.load({ name: 'drag' } as never);
  expect(layers.at(-1)).toBe('drag');
});
