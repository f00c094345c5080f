import { expect, test, vi } from 'vitest';
import { ShellError } from '../tools/errors';
import type { Host } from './host';
import { WindowPlacer } from './window-placer';

test('a size report from before the window was placed is ignored, and the page is asked again', async () => {
  const placedBounds: object[] = [];
  const calls: string[] = [];
  const send = async (method: string, { bounds }: { bounds?: object }) => {
    if (method === 'Browser.setWindowBounds') placedBounds.push(bounds!);
    return { bounds: { windowState: 'normal', left: 0, top: 0, width: 1500, height: 900 } };
  };
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => true },
    session: { send },
    call: async (name: string) => calls.push(name),
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, true);
  const windowBounds = { x: 0, y: 0, width: 1500, height: 900 };
  placer.setGoal({ bounds: windowBounds, mode: 'normal', isExpanded: false });
  await expect.poll(() => calls).toEqual(['reportBounds']);

  const report = (width: number, height: number, outerBounds = windowBounds) =>
    placer.observe({ innerSize: [width, height], outerBounds });
  expect(await report(1070, 680)).toBeNull();
  // The page is asked again: it may have no further change to report, and the window's views would keep their size.
  await expect.poll(() => calls).toEqual(['reportBounds', 'reportBounds']);
  // A report from before the window was placed.
  expect(await report(600, 500, { x: 0, y: 0, width: 600, height: 500 })).toBeNull();
  expect(await report(1500, 900)).toMatchObject({
    bounds: windowBounds,
    contentSize: { width: 1500, height: 900 },
  });
  expect(placedBounds).toHaveLength(1);
});

test('a window is shown even if the engine has just refused its previous state', async () => {
  const shownStates: boolean[] = [];
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async (isShown: boolean) => shownStates.push(isShown) > 0 },
    session: {
      async send() {
        throw new ShellError('refused', 'restore the window first');
      },
    },
    call: async () => {},
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, true);
  const bounds = { x: 0, y: 0, width: 1070, height: 680 };
  placer.setGoal({ bounds, mode: 'hidden', isExpanded: false });
  await Promise.resolve();
  placer.setGoal({ bounds, mode: 'normal', isExpanded: false });
  await placer.whenDone();
  expect(shownStates).toEqual([false, true]);
});

test("brief or small deviations from a window's wanted place are ignored, until the window is moved", async () => {
  const windowBounds = { x: 425, y: 180, width: 1070, height: 680 };
  let place = windowBounds;
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => true },
    session: {
      send: async () => ({ bounds: { ...place, windowState: 'normal', left: place.x, top: place.y } }),
    },
    call: async () => {},
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, true);
  placer.setGoal({ bounds: windowBounds, mode: 'normal', isExpanded: false });
  await placer.whenDone();
  const observeAt = async (change: object) => {
    place = { ...windowBounds, ...change };
    const observed = await placer.observe({ innerSize: [place.width, place.height], outerBounds: place });
    return observed?.bounds;
  };
  expect(await observeAt({ x: 546, y: 554 })).toEqual(windowBounds);
  const roundedChange = { x: 424, width: 1072, height: 681 };
  expect(await observeAt(roundedChange)).toEqual(windowBounds);
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 1000);
  expect(await observeAt(roundedChange)).toEqual(windowBounds);
  expect(await observeAt({ x: 546, y: 554 })).toMatchObject({ x: 546, y: 554 });
  vi.restoreAllMocks();
});

test('a window that is drawn off the screens at first is maximised on the main screen, not the nearest', async () => {
  const size = { availTop: 0, availWidth: 1920, availHeight: 1040 };
  const screenInfos = [-1920, 0].map(x => ({ ...size, availLeft: x, isPrimary: x === 0 }));
  const window = { left: 100, top: 100, width: 400, height: 300, windowState: 'normal' };
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => false, isShown: true },
    session: {
      async send(method: string, { bounds }: { bounds?: object } = {}) {
        if (method === 'Browser.setWindowBounds') Object.assign(window, bounds);
        return { bounds: { ...window }, screenInfos };
      },
    },
    call: async () => {},
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, false);
  const bounds = { x: 425, y: 180, width: 1070, height: 680 };
  placer.setGoal({ bounds, mode: 'unseen', isExpanded: false });
  await placer.whenDone();
  expect(window.left).toBeLessThan(-1920);
  placer.setGoal({ bounds, mode: 'maximized', isExpanded: true });
  await placer.whenDone();
  expect(window).toMatchObject({ left: 0, width: 1920, windowState: 'maximized' });
});

test.each(['normal', 'fullscreen', 'minimized', 'unseen'] as const)(
  'a window that is hidden while it is minimised is shown again before it becomes %s',
  async mode => {
    const window = { windowState: 'normal', isHidden: false };
    const host = {
      mode: 'normal',
      windowId: Promise.resolve(1),
      native: {
        async setShown(isShown: boolean) {
          if (isShown) window.isHidden = false;
          return false;
        },
        hideMinimized() {
          window.isHidden = true;
        },
      },
      session: {
        async send(method: string, { bounds }: { bounds?: object } = {}) {
          if (method !== 'Browser.setWindowBounds') return { bounds: window, result: { value: 500 } };
          expect(window.isHidden).toBe(false);
          Object.assign(window, bounds);
        },
      },
      call: async () => {},
    };
    const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, false);
    const bounds = { x: 0, y: 0, width: 500, height: 300 };
    placer.setGoal({ bounds, mode: 'hidden', isExpanded: false });
    await placer.whenDone();
    expect(window.isHidden).toBe(true);
    placer.setGoal({ bounds, mode, isExpanded: false });
    await placer.whenDone();
    expect(window.isHidden).toBe(false);
  },
);

test('a late answer about a window that has ended does not change the state of the next one', async () => {
  const bounds = { x: 0, y: 0, width: 500, height: 300 };
  let answer = () => {};
  const onAsked = vi.fn();
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => true },
    session: {
      send(method: string) {
        if (method !== 'Browser.getWindowBounds') return;
        onAsked();
        return new Promise(resolve => {
          answer = () =>
            resolve({ bounds: { windowState: 'normal', left: 0, top: 0, width: 500, height: 300 } });
        });
      },
    },
    call: async () => {},
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, true);
  placer.setGoal({ bounds, mode: 'normal', isExpanded: false });
  await placer.whenDone();
  const whenObserved = placer.observe({ innerSize: [500, 300], outerBounds: bounds });
  await expect.poll(() => onAsked.mock.calls.length).toBe(1);
  await placer.end();
  host.mode = 'minimized';
  answer();
  expect(await whenObserved).toBeNull();
  expect(host.mode).toBe('minimized');
});

test("a frame keeps the screen that it has filled by the browser's own full screen", async () => {
  const onPlaced = vi.fn();
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => true, isShown: true },
    session: {
      async send(method: string) {
        if (method === 'Browser.setWindowBounds') onPlaced();
        return { bounds: { windowState: 'fullscreen', left: 0, top: 0, width: 1920, height: 1080 } };
      },
    },
    call: async () => {},
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, false);
  const bounds = { x: 425, y: 180, width: 1070, height: 680 };
  placer.setGoal({ bounds, mode: 'fullscreen', isExpanded: true });
  await placer.whenDone();
  expect(onPlaced).not.toHaveBeenCalled();
});

test('a window that a slow system has yet to minimise does not count as brought back', async () => {
  const outerBounds = { x: 0, y: 0, width: 1920, height: 1080 };
  const host = {
    mode: 'normal',
    windowId: Promise.resolve(1),
    native: { setShown: async () => true },
    session: { send: async () => ({ bounds: { ...outerBounds, windowState: 'normal', left: 0, top: 0 } }) },
    call: async () => {},
  };
  const placer = new WindowPlacer(Promise.resolve(host as unknown as Host), true, true);
  placer.setGoal({ bounds: outerBounds, mode: 'minimized', isExpanded: true });
  await placer.whenDone();
  const observe = () => placer.observe({ innerSize: [1920, 1080], outerBounds });
  expect(await observe()).toBeNull();
  await expect.poll(observe).toMatchObject({ mode: 'normal' });
});
