import { expect, test } from 'vitest';
import { Events } from '../../vocabulary/emitter';
import type { ShellPage } from '../pages/page';
import type { Host } from './host';
import { ShellWindow, type WindowOwner } from './window';

test('a restored full-screen class stays full-screen after a video in it has left full screen', async () => {
  const screen = { x: 0, y: 0, width: 1920, height: 1080 };
  const state = { left: 0, top: 0, width: 1920, height: 1080, windowState: 'normal' };
  const host = Object.assign(new Events<Record<string, unknown[]>>(), {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: {
      setShown: async () => true,
      setFrame: async () => {},
      removeBackground: async () => {},
      setState: async () => {},
    },
    session: {
      async send(_method: string, { bounds }: { bounds?: object }) {
        Object.assign(state, bounds);
        return { bounds: { ...state }, result: { value: Object.values(screen) } };
      },
    },
    call: async () => {},
  });
  const page = Object.assign(new Events<Record<string, unknown[]>>(), {
    isFullScreen: false,
    isFocused: () => true,
    checkAlive: () => {},
  });
  const owner = { isHeadless: true, seat: async () => ({ host }), setFocused: () => {} };
  const window = new ShellWindow(
    page as unknown as ShellPage,
    Promise.resolve(host as unknown as Host),
    { fullscreen: true },
    screen,
    owner as unknown as WindowOwner,
  );
  await window.whenShown();
  window.minimize();
  await window.whenShown();
  expect(state.windowState).toBe('minimized');

  state.windowState = 'fullscreen';
  host.emit('news', { is: 'changed', inner: [1920, 1080], outer: screen, screen });
  await expect.poll(() => window.isMinimized()).toBe(false);
  for (const isFullScreen of [true, false]) {
    page.isFullScreen = isFullScreen;
    window.fillFor(page as unknown as ShellPage);
  }
  expect(window.isFullScreen()).toBe(true);
});
