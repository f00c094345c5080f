import { beforeEach, expect, test, vi } from 'vitest';
import {
  type FakePage,
  FakeView,
  FakeWindow,
  requestFromPage,
  resetFakeShell,
  sendFromPage,
} from '../../../test/support/fake-shell';
import { DebugAction } from './debug-action';

const PAGE = 'vedozeroz://dist-render/render/pages/debug/index.html';

let target: FakeWindow | null;
let debug: FakeWindow;
let view: FakeView;
let stop: () => void;
const openActionTest = vi.fn();

async function sendRequest(operation: string, value?: unknown, page: FakePage = debug.page) {
  sendFromPage(page, `debug:${operation}`, [JSON.stringify(value)]);
  await new Promise(resolve => setTimeout(resolve));
  return page.sent.at(-1);
}

beforeEach(() => {
  openActionTest.mockClear();
  resetFakeShell();
  target = new FakeWindow();
  target.page.url = 'https://www.velmora.example/home';
  debug = new FakeWindow();
  debug.page.url = PAGE;
  view = new FakeView();
  target.addView(view);
  stop = new DebugAction(() => target, openActionTest).serve(debug);
});

test('the debug page gets the current window and its views on the callback channel that it names', async () => {
  expect(await sendRequest('getCurrentBw', { __callback__: 'a' })).toMatchObject([
    'a',
    { id: target!.id, url: target!.page.url },
  ]);
  expect(await sendRequest('getCurrentBv', { __callback__: 'b' })).toMatchObject(['b', [{ id: view.id }]]);
  target = null;
  expect(await sendRequest('getCurrentBw', { __callback__: 'a' })).toEqual(['a', {}]);
  expect(await sendRequest('getCurrentBv', { __callback__: 'b' })).toEqual(['b', []]);
});

test('the requests of `JSBridge` are answered like the messages, and only to the same page', async () => {
  const request = (name: string, value?: unknown, page = debug.page) =>
    requestFromPage(page, `debugTool/${name}`, value);
  expect(await request('getNowBW')).toMatchObject({ id: target!.id, url: target!.page.url });
  expect(await request('getNowBV')).toMatchObject([{ id: view.id }]);
  await request('toggleNowWin');
  await request('toggleBV', view.id);
  expect([target!.page, view.page].map(page => page.isDevToolsOpen())).toEqual([true, true]);
  await request('openPath', 'actionDebug');
  expect(openActionTest).toHaveBeenCalledOnce();

  const other = new FakeWindow();
  other.page.url = PAGE;
  await expect(request('getNowBW', undefined, other.page)).rejects.toThrow(
    'only the page of the debug window',
  );
  sendFromPage(debug.page, 'debugTool/closeSelf');
  await vi.waitFor(() => expect(debug.isDestroyed).toBe(true));
});

test('a removed view can be added again, but not to another window or after it was destroyed', async () => {
  await sendRequest('removeBv', { id: view.id });
  expect(target!.views).toEqual([]);
  await sendRequest('addBv', { id: view.id });
  expect(target!.views).toEqual([view]);
  await sendRequest('removeBv', { id: view.id });
  const [home, room] = [target, new FakeWindow()];
  target = room;
  await sendRequest('addBv', { id: view.id });
  expect(room.views).toEqual([]);
  target = home;
  view.destroy();
  await sendRequest('addBv', { id: view.id });
  expect(target!.views).toEqual([]);
});

test('only the page of the debug window can use the debug actions, and only until stop() is called', async () => {
  const other = new FakeWindow();
  other.page.url = PAGE;
  await sendRequest('openPath', 'actionDebug', other.page);
  await sendRequest('removeBv', { id: view.id }, other.page);
  stop();
  await sendRequest('openPath', 'actionDebug');
  expect(openActionTest).not.toHaveBeenCalled();
  expect(target!.views).toEqual([view]);
});

test.each([
  ['openPath', 'constructor'],
  ['collect_perf', { type: 'toString' }],
  ['setBounds', { id: 0 }],
  ['setTop', null],
])('%s with %j does nothing, and the next request is answered', async (operation, value) => {
  await sendRequest(operation, value);
  expect(await sendRequest('getCurrentBv', { __callback__: 'b' })).toMatchObject(['b', [{ id: view.id }]]);
});
