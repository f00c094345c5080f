import { beforeEach, expect, test, vi } from 'vitest';
import {
  created,
  FakePage,
  FakeWindow,
  resetFakeShell,
  sendFromPage,
} from '../../../test/support/fake-shell';
import { studentAppConfig } from '../../config';
import { BrowserViewManager } from '../room/browser-view-manager';
import { Modal } from './dialog';
import { calculateDialogBounds, calculateToastBounds } from './overlay-bounds';
import { Toast } from './toast';

vi.mock('../../monitoring/reports/reports');

let window: FakeWindow;
let room: { currentWindow: FakeWindow; browserViewManager: BrowserViewManager };

beforeEach(async () => {
  resetFakeShell();
  studentAppConfig._bootstrap();
  await room?.browserViewManager.destroy();
  window = new FakeWindow({ width: 1000, height: 700 });
  room = { currentWindow: window, browserViewManager: new BrowserViewManager(window) };
});

const requestFrom = (page = window.page) => ({ page, window });
const openView = (name: string) =>
  room.browserViewManager.createBrowserView({ name, url: 'https://x.example' });
const idsOfTop = (count: number) => window.views.slice(-count).map(({ id }) => id);

test('a dialog and a toast stay above views that come later, the newer one on top', async () => {
  const dialogId = await new Modal().create(requestFrom(), { msg: 'Leave?' }, room);
  const toastId = await new Toast().create(requestFrom(), { msg: 'Saved' }, room);
  openView('course');
  await room.browserViewManager.setTopBrowserView('course');
  expect(idsOfTop(2)).toEqual([dialogId, toastId]);
});

test('a click in a dialog is reported only to the page that has opened it', async () => {
  const modal = new Modal();
  const [firstPage, secondPage] = [new FakePage('view', {}), new FakePage('view', {})];
  const firstId = await modal.create(requestFrom(firstPage), { msg: '1' }, room);
  await modal.create(requestFrom(secondPage), { msg: '2' }, room);
  const [dialogOfFirst] = created.views;
  sendFromPage(dialogOfFirst!.page, 'renderUIDialogEvent', 'confirmBtnClick');
  sendFromPage(firstPage, 'renderUIDialogEvent', 'confirmBtnClick');
  expect(firstPage.sentMessages).toEqual([['renderUIDialogOnClick', 'confirmBtnClick', firstId]]);
  expect(secondPage.sentMessages).toEqual([]);
});

test('closing a dialog gives the keyboard back to the page that had it; closing it again is refused', async () => {
  const modal = new Modal();
  const opener = new FakePage('view', {});
  const id = await modal.create(requestFrom(opener), { msg: 'Leave?' }, room);
  // Its page takes the keyboard itself, unless the student is typing.
  created.views.at(-1)!.page.focus();
  expect(window.page.isFocused()).toBe(false);
  modal.destroy(requestFrom(), id!);
  expect([window.page.isFocused(), opener.isFocused()]).toEqual([true, false]);
  expect(() => modal.destroy(requestFrom(), id!)).toThrow();
});

test.each([
  [
    'does not load',
    (page: FakePage) => {
      page.whenLoaded = () => Promise.reject(new Error('no page'));
    },
  ],
  [
    'fails on its options',
    (page: FakePage) => {
      page.answer = () => {
        throw new Error('runDialog');
      };
    },
  ],
])('a dialog whose page %s leaves nothing behind', async (_how, breakPage) => {
  created.prepareView = ({ page }) => breakPage(page);
  await expect(new Modal().create(requestFrom(), { msg: 'x' }, room)).rejects.toThrow();
  expect(window.views).toEqual([]);
  expect(room.browserViewManager.getRegisteredThirdPartyViews()).toEqual([]);
});

test('a crashed dialog does not dim the class for good', async () => {
  await new Modal().create(requestFrom(), { msg: 'x' }, room);
  created.views[0]!.page.emit('process-gone', { reason: 'crashed' });
  expect(window.views).toEqual([]);
});

test.each([
  ['goes on to another page', (opener: FakePage) => opener.emit('did-navigate', 'https://x.example/next')],
  ['crashes', (opener: FakePage) => opener.emit('process-gone', { reason: 'crashed' })],
  ['is closed', (opener: FakePage) => opener.end()],
])('a dialog is closed when the page that has opened it %s', async (_how, leave) => {
  const opener = new FakePage('view', {});
  await new Modal().create(requestFrom(opener), { msg: 'x' }, room);
  leave(opener);
  expect(window.views).toEqual([]);
});

test('a toast takes neither the focus nor clicks from the page below it', async () => {
  window.page.focus();
  await new Toast().create(requestFrom(), { msg: 'Saved' }, room);
  expect(window.page.isFocused()).toBe(true);
  expect(created.views.at(-1)!.isClickThrough).toBe(true);
});

test('the time of a toast begins only when its text is visible', async () => {
  vi.useFakeTimers();
  let draw = () => {};
  vi.spyOn(FakePage.prototype, 'executeJavaScript').mockReturnValueOnce(
    new Promise<undefined>(resolve => {
      draw = () => resolve(undefined);
    }),
  );
  const creation = new Toast().create(requestFrom(), { msg: 'one', duration: 300 }, room);
  await vi.advanceTimersByTimeAsync(1000);
  expect(window.views).toHaveLength(1);
  draw();
  await creation;
  expect(window.views).toHaveLength(1);
  vi.advanceTimersByTime(300);
  expect(window.views).toHaveLength(0);
  vi.useRealTimers();
});

test('a toast goes after its time, or when the next one comes', async () => {
  vi.useFakeTimers();
  const toast = new Toast();
  await toast.create(requestFrom(), { msg: 'one' }, room);
  const secondId = await toast.create(requestFrom(), { msg: 'two', duration: 500 }, room);
  expect(idsOfTop(9)).toEqual([secondId]);
  vi.advanceTimersByTime(499);
  expect(window.views).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(window.views).toEqual([]);
  await expect(toast.create(requestFrom(), {}, room)).rejects.toThrow();
  vi.useRealTimers();
});

test('a toast that is replaced by the next one while its page loads does not reject', async () => {
  created.prepareView = ({ page }) => {
    created.prepareView = () => {};
    page.whenLoaded = () => new Promise((_, fail) => page.on('destroyed', () => fail(new Error('gone'))));
  };
  const toast = new Toast();
  const ids = await Promise.all(['one', 'two'].map(msg => toast.create(requestFrom(), { msg }, room)));
  expect(ids).toEqual(created.views.map(({ id }) => id));
});

test('a toast is removed two seconds after the page that has opened it has ended', async () => {
  vi.useFakeTimers();
  const questionPage = new FakePage('view', {});
  await new Toast().create(requestFrom(questionPage), { msg: 'one', duration: 1e9 }, room);
  questionPage.end();
  expect(window.views).toHaveLength(1);
  vi.advanceTimersByTime(2000);
  expect(window.views).toEqual([]);
  vi.useRealTimers();
});

const LARGE = { width: 1000, height: 700 };
const SMALL = { width: 300, height: 150 };

test.each([
  ['masked dialog', calculateDialogBounds(LARGE, true, 1), [0, 0, 1000, 700]],
  ['dialog', calculateDialogBounds(LARGE, false, 1), [303, 230, 395, 240]],
  ['dialog with a picture', calculateDialogBounds(LARGE, false, 2), [303, 230, 395, 280]],
  ['dialog in a small window', calculateDialogBounds(SMALL, false, 1), [-10, -10, 320, 170]],
  ['toast', calculateToastBounds(LARGE, { msg: 'abc' }), [406, 290, 188, 80]],
  ['toast with a number', calculateToastBounds(LARGE, { msg: 123 as never }), [406, 290, 188, 80]],
  ['loading toast', calculateToastBounds(LARGE, { loading: true }), [440, 267, 120, 126]],
  [
    'toast at the top',
    calculateToastBounds(LARGE, { msg: 'abc', position: { top: '0%' } }),
    [406, -20, 188, 80],
  ],
  [
    'toast at 12.5%',
    calculateToastBounds(LARGE, { msg: 'abc', position: { left: '12.5%' } }),
    [125, 290, 188, 80],
  ],
])('the bounds of a %s are %j', (_what, { x, y, width, height }, expected) => {
  expect([x, y, width, height]).toEqual(expected);
});
