import { expect, test, vi } from 'vitest';
import { type FrameScope, ReplyRouting } from './reply-routing';

const TOP = 'https://home.example/';
const CHILD = 'https://home.example/frame';

/** A page with one frame in it; pushes reach the page itself only. */
function createPageWithFrame({ windowId }: { windowId?: number } = {}) {
  const subscriptions = new Map<string, (payload: unknown) => void>();
  const on = vi.fn((name: string, listener: (payload: unknown) => void) => {
    subscriptions.set(name, listener);
    return () => {};
  });
  const topScope: FrameScope = { location: { href: TOP }, parent: null, ele_winId: windowId };
  const childScope: FrameScope = { location: { href: CHILD }, parent: topScope };
  const top = new ReplyRouting(topScope, { isRootFrame: true, on });
  const child = new ReplyRouting(childScope, { isRootFrame: false, on });
  return { top, child, on, push: (name: string, payload: unknown) => subscriptions.get(name)?.(payload) };
}

test('an answer reaches only the frames that its "fromid" names, by window id or by address', () => {
  const { top, child, push } = createPageWithFrame({ windowId: 7 });
  const [topListener, childListener] = [vi.fn(), vi.fn()];
  top.add('RetMax', topListener);
  child.add('RetMax', childListener);

  push('RetMax', { fromid: 7 });
  expect([topListener, childListener].map(listener => listener.mock.calls.length)).toEqual([1, 1]);
  push('RetMax', { fromid: CHILD });
  expect([topListener, childListener].map(listener => listener.mock.calls.length)).toEqual([1, 2]);
  for (const payload of [{ fromid: '7' }, { fromid: 8 }, {}, true, undefined]) push('RetMax', payload);
  expect([topListener, childListener].map(listener => listener.mock.calls.length)).toEqual([1, 2]);
});

test('an answer that is a plain value reaches every listener', () => {
  const { top, push } = createPageWithFrame();
  const listener = vi.fn();
  top.add('ReisPC', listener);
  push('ReisPC', true);
  expect(listener).toHaveBeenCalledExactlyOnceWith(true);
});

test('an answer still reaches the other listeners when one of them throws', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { top, child, push } = createPageWithFrame({ windowId: 7 });
  child.add('RetMax', () => {
    throw new Error('the frame has gone');
  });
  const listener = vi.fn();
  top.add('RetMax', listener);
  push('RetMax', { fromid: 7 });
  expect(listener).toHaveBeenCalledTimes(1);
});

test('a listener that was added twice and removed once is called once; its name is subscribed once', () => {
  const { top, child, on, push } = createPageWithFrame({ windowId: 7 });
  const listener = vi.fn();
  child.add('RetMini', listener);
  child.add('RetMini', listener);
  child.remove('RetMini', listener);
  top.remove('RetMini', vi.fn());
  push('RetMini', { fromid: 7 });
  expect(listener).toHaveBeenCalledTimes(1);
  expect(on).toHaveBeenCalledTimes(1);
});

test('a frame identifies itself by its window id, even if that is 0, and otherwise by its address', () => {
  const { top, child } = createPageWithFrame({ windowId: 0 });
  expect(top.callerId).toBe(0);
  expect(child.callerId).toBe(CHILD);
});
