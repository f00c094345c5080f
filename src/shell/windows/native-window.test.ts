import { expect, test } from 'vitest';
import type { X11Desktop } from '../engine/x11-desktop';
import { NativeWindow } from './native-window';

test('setShown(true) resolves only when the window manager has taken over the window', async () => {
  let checks = 0;
  const desktop = { findWindow: async () => 7, setShown: () => {}, isAppearing: async () => ++checks < 3 };
  const window = new NativeWindow(Promise.resolve(desktop as unknown as X11Desktop), 'title');
  window.find();
  await window.setShown(false);
  expect(checks).toBe(0);
  expect(await window.setShown(true)).toBe(true);
  expect(checks).toBe(3);
});
