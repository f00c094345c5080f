import { expect, test } from 'vitest';
import type { X11Desktop } from '../engine/x11-desktop';
import { NativeWindow } from './native-window';

test('setShown(true) resolves only when the window manager has taken over the window', async () => {
  let checkCount = 0;
  const desktop = {
    findWindowId: async () => 7,
    setShown: () => {},
    isAppearing: async () => ++checkCount < 3,
  };
  const window = new NativeWindow(Promise.resolve(desktop as unknown as X11Desktop), 'title');
  window.startSearch();
  await window.setShown(false);
  expect(checkCount).toBe(0);
  expect(await window.setShown(true)).toBe(true);
  expect(checkCount).toBe(3);
});
