import { expect, test, vi } from 'vitest';
import { FakeView, FakeWindow } from '../../../test/support/fake-shell';
import { activeRoom } from './active-room';
import { askStudent } from './ask-student';
import type { MainWindow } from './main-window';
import { followPage, openPage } from './room-page';
import { revealRoom } from './room-reveal';

vi.mock('./ask-student', () => ({ askStudent: vi.fn(async () => false) }));

test.each([
  ['stops loading without a new document does not ask the student anything', true, 0],
  ['never stops loading asks the student what to do', false, 1],
])('a classroom that %s', async (_what, stopsLoading, questionCount) => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  const window = new FakeWindow();
  const { page } = window;
  // It shows something, and is no error page.
  vi.spyOn(page, 'executeJavaScript').mockImplementation(async code => !code.includes('responseStatus'));
  const opening = openPage({ window });
  if (stopsLoading) page.emit('did-stop-loading');
  await vi.advanceTimersByTimeAsync(60_000);
  await opening;
  expect(askStudent).toHaveBeenCalledTimes(questionCount);
  vi.useRealTimers();
});

test('a student who presses "enter again" at once gets into a class whose server needs 30 seconds', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  for (let press = 0; press < 10; press++) vi.mocked(askStudent).mockResolvedValueOnce(true);
  const window = new FakeWindow();
  const { page } = window;
  page.answer = code => !code.includes('responseStatus') && !code.includes('initiatorType');
  page.isLoading = true;
  let answerTimer: NodeJS.Timeout | undefined;
  const load = vi.fn(() => {
    clearTimeout(answerTimer);
    answerTimer = setTimeout(() => page.emit('dom-ready'), 30_000);
    return new Promise<boolean>(() => {});
  });
  const opening = openPage({ window, load });
  await vi.advanceTimersByTimeAsync(70_000);
  await opening;
  expect([load.mock.calls.length, vi.mocked(askStudent).mock.calls.length]).toEqual([3, 10]);
  vi.useRealTimers();
});

test('a classroom that reloads right after it appeared, and fails, asks the student what to do', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  const mainWindow = { loadURL: async () => true } as unknown as MainWindow;
  const [window, view] = [new FakeWindow(), new FakeView()];
  const { page } = view;
  revealRoom(mainWindow, window, 'https://service/room');
  window.addView(view);
  let hasFailed = false;
  page.answer = code => (code.includes('responseStatus') ? hasFailed : true);
  mainWindow.onRoomView(page);
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(1000);
  page.emit('did-start-loading');
  // The old document stays visible until the load has failed.
  await vi.advanceTimersByTimeAsync(5000);
  hasFailed = true;
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(5000);
  expect(askStudent).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('a page on the way to class that fails to reload asks the student what to do', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  const window = new FakeWindow();
  const { page } = window;
  let isError = false;
  vi.spyOn(page, 'executeJavaScript').mockImplementation(async code =>
    code.includes('responseStatus') ? isError : true,
  );
  followPage({ window, load: async () => true });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(askStudent).not.toHaveBeenCalled();
  isError = true;
  page.emit('did-start-loading');
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(askStudent).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});

test('a classroom that shows only a turning wheel at first does not ask the student anything', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  const window = new FakeWindow();
  let isDrawn = false;
  window.page.answer = code =>
    code.includes('getAnimations') || (isDrawn && !code.includes('responseStatus'));
  const opening = openPage({ window, load: async () => true });
  await vi.advanceTimersByTimeAsync(10_000);
  isDrawn = true;
  await vi.advanceTimersByTimeAsync(5000);
  await opening;
  expect(askStudent).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test('a classroom whose style sheets failed to load is reloaded once, without asking the student', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  const window = new FakeWindow();
  window.page.url = 'https://service/room';
  window.page.answer = code => code.includes('initiatorType') || !code.includes('responseStatus');
  const load = vi.fn(async () => true);
  const opening = openPage({ window, load });
  await vi.advanceTimersByTimeAsync(10_000);
  await opening;
  expect([load.mock.calls.length, vi.mocked(askStudent).mock.calls.length]).toEqual([2, 0]);
  vi.useRealTimers();
});

test('a classroom that starts a download is not reloaded for parts that it has lost earlier', async () => {
  vi.useFakeTimers();
  const window = new FakeWindow();
  const { page } = window;
  page.url = 'https://service/room';
  page.answer = code => code.includes('initiatorType') || !code.includes('responseStatus');
  const load = vi.spyOn(page, 'loadURL');
  const opening = openPage({ window });
  page.emit('did-stop-loading');
  await vi.advanceTimersByTimeAsync(10_000);
  await opening;
  expect(load).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test('a classroom that hangs while it reloads asks the student what to do', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear();
  const window = new FakeWindow();
  vi.spyOn(window.page, 'executeJavaScript').mockReturnValue(new Promise(() => {}));
  followPage({ window, load: async () => true });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(askStudent).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});

test('a student who tries to close a class that hangs, and then chooses to enter it again, stays', async () => {
  vi.useFakeTimers();
  vi.mocked(askStudent).mockClear().mockResolvedValueOnce(true);
  const window = new FakeWindow();
  const { page } = window;
  page.answer = code => !code.includes('responseStatus');
  activeRoom.enter(window);
  followPage({ window, load: async () => true });
  await vi.advanceTimersByTimeAsync(10_000);
  page.answer = () => new Promise<never>(() => {});
  window.closeForUser();
  page.emit('unresponsive');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(window.isDestroyed).toBe(false);
  window.destroy();
  vi.useRealTimers();
});
