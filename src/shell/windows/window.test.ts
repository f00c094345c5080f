import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createDeferred } from '../../base/tools/deferred';
import { Events } from '../../vocabulary/emitter';
import type { ShellPage } from '../pages/page';
import type { Rectangle, WindowOptions } from '../types';
import type { Host } from './host';
import { ShellWindow, type WindowOwner } from './window';

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
const SECOND_SCREEN = { x: 1920, y: 0, width: 1366, height: 768 };

/**
 * A window of an engine that has opened it on the first screen. `state` is what the engine has been told. On a display, the
 * window can't be hidden.
 */
function openWindow(options: WindowOptions, screen?: Rectangle, isHeadless = true) {
  const state = { left: 0, top: 0, width: 1920, height: 1080, windowState: 'normal' };
  const host = Object.assign(new Events<Record<string, unknown[]>>(), {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: {
      setShown: async () => isHeadless,
      hideMinimized: () => {},
      setFrame: async () => {},
      removeBackground: async () => {},
      setSkipTaskbar: async () => {},
    },
    dialogs: { on: () => {}, setOnScreen: () => {} },
    session: {
      async send(_method: string, { bounds }: { bounds?: object } = {}) {
        Object.assign(state, bounds);
        const main = { isPrimary: true, availLeft: 0, availTop: 0, availWidth: 1920, availHeight: 1080 };
        return { bounds: { ...state }, screenInfos: [main] };
      },
    },
    call: async () => {},
  });
  const firstPicture = createDeferred();
  const page = Object.assign(new Events<Record<string, unknown[]>>(), {
    url: 'https://page.test/',
    whenFirstPictureDrawn: firstPicture.promise,
    isFullScreen: false,
    isFocused: () => true,
    checkAlive: () => {},
  });
  const owner = { isHeadless, findSeat: async () => ({ host }), setFocused: () => {} };
  const window = new ShellWindow(
    page as unknown as ShellPage,
    Promise.resolve(host as unknown as Host),
    options,
    screen,
    owner as unknown as WindowOwner,
  );
  return { window, page, host, state, firstPicture };
}

test.each(['normal', 'maximized', 'fullscreen'])(
  'a full-screen class that was minimised stays full-screen, also after a video in it: the engine restores it as %s',
  async restoredState => {
    const { window, page, host, state } = openWindow({ fullscreen: true });
    await window.whenShown();
    window.minimize();
    await window.whenShown();
    expect(state.windowState).toBe('minimized');

    state.windowState = restoredState;
    const news = { is: 'changed', innerSize: [1920, 1080], outerBounds: SCREEN, screen: SCREEN };
    const observe = () => {
      host.emit('news', news);
      return window.isMinimized();
    };
    await expect.poll(observe).toBe(false);
    for (const isFullScreen of [true, false]) {
      page.isFullScreen = isFullScreen;
      window.fillScreenFor(page as unknown as ShellPage);
    }
    await window.whenShown();
    expect(state.windowState).toBe('fullscreen');
  },
);

test('a video that ends while its window is minimised gives the screen back', async () => {
  const { window, page } = openWindow({});
  await window.whenShown();
  for (const isFullScreen of [true, false]) {
    page.isFullScreen = isFullScreen;
    window.fillScreenFor(page as unknown as ShellPage);
    window.minimize();
  }
  window.restore();
  expect(window.isFullScreen()).toBe(false);
});

test.each([true, false])(
  'a window that cannot be hidden waits beyond the screens for the first picture of its page (show: %s)',
  async show => {
    const { window, state, firstPicture } = openWindow({ show }, SCREEN, false);
    window.show();
    await delay(100);
    expect(state).toMatchObject({ left: -10_000, windowState: 'normal' });
    firstPicture.resolve();
    await window.whenShown();
    expect(state).toMatchObject({ left: 560, windowState: 'normal' });
  },
);

test('a class opens on the screen at which the student is looking', async () => {
  const { window, state } = openWindow({ fullscreen: true, show: false }, SECOND_SCREEN);
  await window.whenShown();
  expect(state).toMatchObject({ left: 1920, width: 1366 });
});

test('a window whose screen has been unplugged appears on another one', async () => {
  const windowBounds = { x: 2125, y: 40, width: 1070, height: 680 };
  const { window, host, state } = openWindow({ ...windowBounds, show: false });
  window.show();
  await window.whenShown();
  expect(state.left).toBe(2125);
  host.emit('news', { is: 'changed', innerSize: [1070, 680], outerBounds: windowBounds, screen: SCREEN });
  await expect.poll(() => state.left).toBe(425);
});

test('a window stays where its user has pushed it, however little of it is left to see', async () => {
  const windowBounds = { x: 425, y: 180, width: 1070, height: 680 };
  const { window, host, state } = openWindow(windowBounds);
  for (const x of [425, 1860]) {
    window.setBounds({ x });
    await window.whenShown();
    host.emit('news', {
      is: 'changed',
      innerSize: [1070, 680],
      outerBounds: { ...windowBounds, x },
      screen: SCREEN,
    });
    await nextTurn();
  }
  expect(state.left).toBe(1860);
});
