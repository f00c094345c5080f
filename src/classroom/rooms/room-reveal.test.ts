import { expect, test, vi } from 'vitest';
import { FakeView, FakeWindow } from '../../../test/support/fake-shell';
import type { MainWindow } from './main-window';
import { ask } from './question';
import { followLoads, openPage, reveal } from './room-reveal';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);
vi.mock('./question', () => ({ ask: vi.fn(async () => false) }));

test.each([
  ['ends without a document leaves the student in his class', true, 0],
  ['never ends asks him what to do', false, 1],
])('a load of the classroom that %s', async (_what, ends, questions) => {
  vi.useFakeTimers();
  vi.mocked(ask).mockClear();
  const window = new FakeWindow();
  const { page } = window;
  // It shows something, and is no error page.
  vi.spyOn(page, 'executeJavaScript').mockImplementation(async code => !code.includes('responseStatus'));
  const opened = openPage({ window, isUnderway: true, load: async () => true });
  if (ends) page.emit('did-stop-loading');
  await vi.advanceTimersByTimeAsync(60_000);
  await opened;
  expect(ask).toHaveBeenCalledTimes(questions);
  vi.useRealTimers();
});

test('a classroom that loads anew as soon as it is there, and fails, asks the student what to do', async () => {
  vi.useFakeTimers();
  vi.mocked(ask).mockClear();
  const room = { loadURL: async () => true } as unknown as MainWindow;
  const [window, view] = [new FakeWindow(), new FakeView()];
  const { page } = view;
  reveal(room, window, 'https://service/room');
  window.addView(view);
  let hasFailed = false;
  page.answer = code => (code.includes('responseStatus') ? hasFailed : true);
  room.onRoomView(page);
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(1000);
  page.emit('did-start-loading');
  // Until its host is given up, the document before can be seen.
  await vi.advanceTimersByTimeAsync(5000);
  hasFailed = true;
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(5000);
  expect(ask).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('a page on the way to class that loads anew without a network asks him what to do', async () => {
  vi.useFakeTimers();
  vi.mocked(ask).mockClear();
  const window = new FakeWindow();
  const { page } = window;
  let isError = false;
  vi.spyOn(page, 'executeJavaScript').mockImplementation(async code =>
    code.includes('responseStatus') ? isError : true,
  );
  followLoads({ window, load: async () => true });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(ask).not.toHaveBeenCalled();
  isError = true;
  page.emit('did-start-loading');
  page.emit('dom-ready');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(ask).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});

test('a classroom that hangs as it loads anew asks him too: its next document never comes', async () => {
  vi.useFakeTimers();
  vi.mocked(ask).mockClear();
  const window = new FakeWindow();
  vi.spyOn(window.page, 'executeJavaScript').mockReturnValue(new Promise(() => {}));
  followLoads({ window, load: async () => true });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(ask).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});
