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

const DEBUG_PAGE_URL = 'vedozeroz://dist-render/render/pages/debug/index.html';

let target: FakeWindow | null;
let debugWindow: FakeWindow;
let view: FakeView;
let stop: () => void;
const openActionTest = vi.fn();

async function sendRequest(operation: string, value?: unknown, page: FakePage = debugWindow.page) {
  sendFromPage(page, `debug:${operation}`, [JSON.stringify(value)]);
  await new Promise(resolve => setTimeout(resolve));
  return page.sentMessages.at(-1);
}

beforeEach(() => {
  openActionTest.mockClear();
  resetFakeShell();
  target = new FakeWindow();
  target.page.url = 'https://www.velmora.example/home';
  debugWindow = new FakeWindow();
  debugWindow.page.url = DEBUG_PAGE_URL;
  view = new FakeView();
  target.addView(view);
  stop = new DebugAction(() => target, openActionTest).serve(debugWindow);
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
  const request = (name: string, value?: unknown, page = debugWindow.page) =>
    requestFromPage(page, `debugTool/${name}`, value);
  expect(await request('getNowBW')).toMatchObject({ id: target!.id, url: target!.page.url });
  expect(await request('getNowBV')).toMatchObject([{ id: view.id }]);
  await request('toggleNowWin');
  await request('toggleBV', view.id);
  expect([target!.page, view.page].map(page => page.isDevToolsOpen())).toEqual([true, true]);
  await request('openPath', 'actionDebug');
  expect(openActionTest).toHaveBeenCalledOnce();

  const otherWindow = new FakeWindow();
  otherWindow.page.url = DEBUG_PAGE_URL;
  await expect(request('getNowBW', undefined, otherWindow.page)).rejects.toThrow(
    'only the page of the debug window',
  );
  sendFromPage(debugWindow.page, 'debugTool/closeSelf');
  await vi.waitFor(() => expect(debugWindow.isDestroyed).toBe(true));
});

test('a removed view can be added again, but not to another window or after it was destroyed', async () => {
  await sendRequest('removeBv', { id: view.id });
  expect(target!.views).toEqual([]);
  await sendRequest('addBv', { id: view.id });
  expect(target!.views).toEqual([view]);
  await sendRequest('removeBv', { id: view.id });
  const [homeWindow, roomWindow] = [target, new FakeWindow()];
  target = roomWindow;
  await sendRequest('addBv', { id: view.id });
  expect(roomWindow.views).toEqual([]);
  target = homeWindow;
  view.destroy();
  await sendRequest('addBv', { id: view.id });
  expect(target!.views).toEqual([]);
});

test('only the page of the debug window can use the debug actions, and only until stop() is called', async () => {
  const otherWindow = new FakeWindow();
  otherWindow.page.url = DEBUG_PAGE_URL;
  await sendRequest('openPath', 'actionDebug', otherWindow.page);
  await sendRequest('removeBv', { id: view.id }, otherWindow.page);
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
