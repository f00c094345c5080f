import { expect, onTestFinished, test, vi } from 'vitest';
import type { EngineSession } from '../engine/session';
import { Host } from './host';
import { HostPool } from './host-pool';

type Listener = (event: object) => void;

const headlessEngine = { hostAddress: 'http://host/', whenX11Ready: Promise.resolve(null), isHeadless: true };

/** An engine window whose host page has a frame ready for each page that takes one. */
function createFakeWindow(isPageAlreadyLoaded: boolean) {
  const calls: string[] = [];
  const listeners = new Map<string, Listener>();
  let frameCount = 0;
  const makeFrame = () => {
    const frameId = `frame ${++frameCount}`;
    listeners.get('Page.frameAttached')!({ frameId, parentFrameId: 'window' });
    listeners.get('Page.frameNavigated')!({ frame: { id: frameId } });
  };
  const session = {
    target: { id: 'window', type: 'page' },
    on: (event: string, listener: Listener) => listeners.set(event, listener),
    onClosed: () => {},
    async send(method: string, { expression = '' } = {}) {
      const call = /\.(\w+\(\d*)/.exec(expression)?.[1];
      if (call) calls.push(call);
      if ((method === 'Page.enable' && !isPageAlreadyLoaded) || /add|renew/.test(expression)) makeFrame();
      if (method !== 'Page.getFrameTree') return {};
      return { frameTree: { frame: {}, ...(isPageAlreadyLoaded && { childFrames: [{}] }) } };
    },
  } as unknown as EngineSession;
  const engine = { ...headlessEngine, browser: session };
  return { host: new Host(session, engine), calls };
}

test.each([
  ['arrives after the shell', false, ['begin(']],
  ['was there before the shell', true, ['renewFrame(', 'begin(']],
])('pages get their frames in order in a window whose page %s', async (_name, isThereBefore, firstCalls) => {
  const { host, calls } = createFakeWindow(isThereBefore);
  expect(await Promise.all([7, 8, 9].map(pageId => host.addFrame(pageId)))).toEqual([
    'frame 1',
    'frame 2',
    'frame 3',
  ]);
  await host.call('reportBounds');
  expect(calls).toEqual([...firstCalls, 'add(7', 'add(8', 'add(9', 'reportBounds(']);
});

/** An engine window that loads its host page when the test says so; the clock is the test's. */
function createSlowWindow(onNavigate: (loaderId: string) => void = () => {}) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const listeners = new Map<string, Listener>();
  const loaderIds: string[] = [];
  let shownLoaderId = '';
  const show = (loaderId: string) => {
    shownLoaderId = loaderId;
    listeners.get('Page.frameNavigated')!({ frame: { id: 'window', loaderId } });
    listeners.get('Page.frameAttached')!({ frameId: `frame of ${loaderId}`, parentFrameId: 'window' });
    listeners.get('Page.frameNavigated')!({ frame: { id: `frame of ${loaderId}` } });
  };
  const load = () => {
    const loaderId = `load ${loaderIds.length + 1}`;
    loaderIds.push(loaderId);
    onNavigate(loaderId);
    return { loaderId };
  };
  const session = {
    target: { id: 'window', type: 'page' },
    on: (event: string, listener: Listener) => listeners.set(event, listener),
    onClosed: () => {},
    async send(method: string) {
      if (method === 'Page.navigate') return load();
      return method === 'Page.getFrameTree' ? { frameTree: { frame: { loaderId: shownLoaderId } } } : {};
    },
  } as unknown as EngineSession;
  const host = new Host(session, { ...headlessEngine, browser: session });
  load();
  return { host, loaderIds, show };
}

test('a host page that arrives only after it was loaded a second time gives no frame to a page', async () => {
  const { host, loaderIds, show } = createSlowWindow();
  const whenFrameAdded = host.addFrame(7);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(loaderIds).toHaveLength(2);
  show('load 1');
  await vi.advanceTimersByTimeAsync(100);
  show('load 2');
  expect(await whenFrameAdded).toBe('frame of load 2');
});

test('a host page that takes a minute to load is still used in the end', async () => {
  const { host, loaderIds, show } = createSlowWindow(loaderId => {
    setTimeout(() => loaderIds.at(-1) === loaderId && show(loaderId), 60_000);
  });
  const whenFrameAdded = host.addFrame(7);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await whenFrameAdded).toBe(`frame of ${loaderIds.at(-1)}`);
});

test('a browser is ended if the pages of all its windows crash each time, soon after they were there', async () => {
  const { host, show } = createSlowWindow();
  const [kill, onSession] = [vi.fn(), vi.fn()];
  const pool = new HostPool({ ...headlessEngine, browser: host.session, kill, onSession } as never, () => {});
  const [other, window] = ['other', 'window'].map(id => {
    onSession.mock.calls[0]![0]({ ...host.session, target: { id, type: 'page', opener: 'other' } });
    return pool.hostOf(id)!;
  });
  for (let crash = 0; crash < 5; crash++) {
    show(`load ${crash}`);
    await window!.whenReady;
    window!.onCrashed();
  }
  expect(kill).not.toHaveBeenCalled();
  for (let crash = 0; crash < 5; crash++) other!.onCrashed();
  expect(kill).toHaveBeenCalledOnce();
});
