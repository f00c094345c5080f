import { beforeEach, expect, test, vi } from 'vitest';
import { created, FakeWindow, resetFakeShell } from '../../../test/support/fake-shell';
import { bvDialogEvent } from '../../base/events/event-bus';
import { appState, STATE } from '../../base/store/state-hub';
import { renderProtocol, studentAppConfig } from '../../config';
import { type BrowserViewOptions, writeQuery } from './browser-view-create';
import { BVM_EVENTS } from './browser-view-extension';
import { BrowserViewManager } from './browser-view-manager';

vi.mock('../../monitoring/reports/reports');

let window: FakeWindow;
let manager: BrowserViewManager;

beforeEach(() => {
  resetFakeShell();
  studentAppConfig._bootstrap();
  appState.setState(STATE.ROOM.GO_ROOM_OPTIONS, {});
  window = new FakeWindow();
  manager = new BrowserViewManager(window);
});

function open(name: string, options: Partial<BrowserViewOptions> = {}) {
  return manager.createBrowserView({ name, url: `https://velmora-class.example/${name}`, ...options });
}

/** What the student sees, from the bottom up. */
const layerNames = () => window.views.map(({ id }) => manager.getBrowserViewNameById(id));

test('views are stacked in the order they came, and raised and lowered by name', async () => {
  for (const name of ['a', 'b', 'c']) open(name);
  expect(layerNames()).toEqual(['a', 'b', 'c']);
  expect(await manager.setTopBrowserView('a')).toBe(true);
  expect(layerNames()).toEqual(['b', 'c', 'a']);
  expect(await manager.judgeTopIndex([{ name: 'a' }, { name: 'b' }, { name: 'gone' }])).toBe('a');
  expect(await manager.setBottomBrowserView({ name: 'c' })).toBe(true);
  expect(layerNames()).toEqual(['c', 'b', 'a']);
  expect(manager.getBottomBrowserView()?.name).toBe('c');
  expect(await manager.setTopBrowserView('gone')).toBe(false);
});

test('a page that has the id of a view as a text can close that view', async () => {
  open('room');
  const { id } = open('question') as { id: number };
  await manager.destroyBrowserView({ id: String(id) as never });
  expect(layerNames()).toEqual(['room']);
});

test('UI views stay above whatever is created, raised or shown', async () => {
  open('help', { type: 'UIBV' });
  open('course');
  expect(layerNames()).toEqual(['course', 'help']);
  open('praise', { type: 'UIBV' });
  expect(layerNames()).toEqual(['course', 'praise', 'help']);
  await manager.setTopBrowserView('course');
  manager.setBrowserViewStatus({ name: 'course', status: 'hide' });
  manager.setBrowserViewStatus({ name: 'course', status: 'show' });
  expect(layerNames()).toEqual(['course', 'help', 'praise']);
});

test('an overlay accepts clicks when its page is there, and is reported as closed when it crashes', () => {
  open('room');
  open('help', { type: 'UIBV' });
  const [roomView, helpView] = created.views;
  expect(helpView?.isClickThrough).toBe(true);
  // Its pictures may still be missing.
  helpView?.page.emit('dom-ready');
  expect(helpView?.isClickThrough).toBe(false);
  helpView?.page.emit('process-gone', { reason: 'crashed', exitCode: 1 });
  expect(layerNames()).toEqual(['room']);
  const source = { sourceID: helpView?.id, sourceContainer: 'browserView' };
  expect(roomView?.page.sentMessages).toEqual([['onCloseClick', { componentName: 'help' }, source]]);
});

test('an overlay whose server sends an error page is removed', async () => {
  open('help', { type: 'UIBV' });
  const { page } = created.views[0]!;
  page.answer = () => true;
  page.emit('did-finish-load');
  await vi.waitFor(() => expect(layerNames()).toEqual([]));
});

test('an overlay whose page cannot be reached is removed, but not one that leads to another page', () => {
  for (const name of ['help', 'praise']) open(name, { type: 'UIBV' });
  const [helpView, praiseView] = created.views;
  const failure = { description: '', url: '', isMainFrame: true };
  helpView!.page.emit('did-fail-load', { ...failure, code: -106 });
  praiseView!.page.emit('did-fail-load', { ...failure, code: -3 });
  for (const view of created.views) view.page.emit('did-stop-loading');
  expect(layerNames()).toEqual(['praise']);
});

test('clicks go through tips and praise, even if the page that opens them does not ask for that', () => {
  for (const name of ['aiTipsShow_7', 'singlePraise_7']) open(name, { type: 'UIBV' });
  for (const { page } of created.views) page.emit('did-finish-load');
  expect(created.views.map(({ isClickThrough: clickThrough }) => clickThrough)).toEqual([true, true]);
});

test('an overlay whose page does not load within 30 seconds is removed', () => {
  vi.useFakeTimers();
  const overlayOptions = { type: 'UIBV', url: `${renderProtocol.commonUI_AI}/common-ui.html` } as const;
  open('catalogue', overlayOptions);
  created.views[0]!.page.emit('dom-ready');
  open('feedback', overlayOptions);
  vi.advanceTimersByTime(30_000);
  expect(layerNames()).toEqual(['catalogue']);
  vi.useRealTimers();
});

test('a reload of the classroom page closes all overlays that it cannot take over', () => {
  const url = `${renderProtocol.commonUI_ENHANCED}/common-ui.html`;
  open('room');
  const { page } = created.views[0]!;
  page.emit('did-navigate', 'https://velmora-class.example/room');
  page.emit('did-finish-load');
  for (const name of ['COMMON_UI_RESIDENT_SINGLE_EnergyShow', 'dialog_7']) open(name, { type: 'UIBV', url });
  open('feedback', { type: 'UIBV', url: `${renderProtocol.commonUI_AI}/common-ui.html` });
  open(undefined as never, { type: 'UIBV', url });
  page.emit('did-navigate', 'https://velmora-class.example/room');
  expect(layerNames()).toEqual(['room', 'COMMON_UI_RESIDENT_SINGLE_EnergyShow']);
});

test('a notice that replaces the classroom page lies above the courseware', () => {
  open('room');
  const { page } = created.views[0]!;
  page.emit('did-finish-load');
  open('course');
  page.emit('did-navigate', renderProtocol.unSafe);
  expect(layerNames()).toEqual(['course', 'room']);
});

test('the next overlay uses the view that was prepared for it, and the end of the class removes all views', async () => {
  vi.useFakeTimers();
  const url = `${renderProtocol.commonUI_ENHANCED}/common-ui.html`;
  const bounding = { x: 0, y: 0, width: 800, height: 600 };
  const openOverlay = (name: string) => open(name, { type: 'UIBV', url, bounding });
  const closeOverlay = async (name: string) => {
    await manager.destroyBrowserView({ name });
    vi.advanceTimersByTime(1000);
  };
  openOverlay('praise');
  await closeOverlay('praise');
  const spareView = created.views[1]!;
  expect([spareView.isVisible(), manager.getBrowserViews()]).toEqual([false, []]);
  expect(openOverlay('help')).toMatchObject({ id: spareView.id, name: 'help', bounding });
  expect([spareView.isVisible(), spareView.isClickThrough]).toEqual([true, false]);
  await closeOverlay('help');
  await manager.destroy();
  expect(created.views.every(({ isDestroyed }) => isDestroyed)).toBe(true);
  vi.useRealTimers();
});

test('while an overlay is open another view is prepared, which the next overlay uses even half loaded', () => {
  vi.useFakeTimers();
  const bounding = { x: 0, y: 0, width: 230, height: 300 };
  const overlayOptions = {
    type: 'UIBV',
    url: `${renderProtocol.commonUI_ENHANCED}/common-ui.html`,
    bounding,
  } as const;
  open('contest', overlayOptions);
  vi.runOnlyPendingTimers();
  const spareView = created.views[1]!;
  spareView.page.isLoading = true;
  open('praise', overlayOptions);
  vi.useRealTimers();
  expect(created.views).toHaveLength(2);
  expect([spareView.getBounds(), spareView.isClickThrough]).toEqual([bounding, true]);
  spareView.page.emit('did-finish-load');
  expect(spareView.isClickThrough).toBe(false);
});

test('a page that asks for a view when its class is over gets none', async () => {
  open('room');
  await manager.destroy();
  expect(open('praise', { type: 'UIBV' })).toHaveProperty('errMsg');
  expect(created.views).toHaveLength(1);
});

test('a hidden UI view stays hidden when another view is created', () => {
  open('help', { type: 'UIBV' });
  manager.hideOneBrowserView({ name: 'help' });
  open('course');
  expect(layerNames()).toEqual(['course']);
});

test('the name of a view is unique, and can be used again after the view was removed', async () => {
  open('a');
  expect(() => open('a')).toThrow('bv name 重复！');
  expect(created.views).toHaveLength(1);
  expect(await manager.destroyBrowserView({ name: 'a' })).toBe(true);
  expect(window.views).toEqual([]);
  expect(open('a')).toMatchObject({ name: 'a' });
});

test('a view that cannot be set up is removed from the window', () => {
  const failure = new Error('no such place');
  created.prepareView = view => {
    view.setBounds = () => {
      throw failure;
    };
  };
  expect(open('a')).toEqual({ errMsg: failure });
  expect(window.views).toEqual([]);
  expect(created.views[0]?.isDestroyed).toBe(true);
  created.prepareView = () => {};
  expect(open('a')).toMatchObject({ name: 'a' });
});

test('raising a room with native video hides game courseware, until that is raised again', async () => {
  appState.setState(STATE.ROOM.GO_ROOM_OPTIONS, { enableBVShowHide: true, d3dHideContainers: ['board'] });
  open('room');
  open('course', { sourceType: 81 });
  open('board');
  open('chat');
  await manager.setTopBrowserView('room');
  expect(layerNames()).toEqual(['chat', 'room']);
  await manager.setTopBrowserView('course');
  expect(layerNames()).toEqual(['chat', 'room', 'course']);
});

test('every change of layers is announced once on bvDialogEvent, and so is the end of the views', async () => {
  const notices: string[] = [];
  for (const notice of Object.values(BVM_EVENTS)) bvDialogEvent.on(notice, () => notices.push(notice));
  open('a');
  manager.updateBrowserView({ name: 'a', bounding: { x: 1, y: 2, width: 3, height: 4 } });
  manager.showOneBrowserView({ name: 'a' });
  await manager.setTopBrowserView('a');
  await manager.destroy();
  expect(notices).toEqual(['TopLevelChange', 'TopLevelChange', 'Destroy']);
  expect(window.views).toEqual([]);
});

test('a view gets its name and source type after every load, even with quotes in its name', async () => {
  const name = `a"; alert('x'); //`;
  open(name, { sourceType: 5, parentBVName: 'room' });
  const page = created.views[0]!.page;
  const EV2Client: Record<string, unknown> = {};
  for (let load = 1; load <= 2; load++) {
    page.emit('did-finish-load');
    expect(page.scripts).toHaveLength(load);
  }
  const scope: Record<string, unknown> = {};
  new Function('EV2Client', 'globalThis', page.scripts[0]!)(EV2Client, scope);
  expect(EV2Client).toEqual({ __browserViewName__: name, __sourceType__: '5' });
  expect(scope).toEqual({ __parentBVName__: 'room' });
});

test('a message for an unknown view is not sent to other views', async () => {
  open('a');
  open('b');
  const countReceived = () => created.views.map(({ page }) => page.sentMessages.length);
  await manager.send2BrowserViewMessage('news', 1, {}, { targetName: 'gone' });
  expect(countReceived()).toEqual([0, 0]);
  await manager.send2BrowserViewMessage('news', 1, {}, { targetName: 'b' });
  await manager.send2BrowserViewMessage('news', 2);
  expect(countReceived()).toEqual([1, 2]);
});

test.each([
  [
    'https://h/p?__browserWindowId__=9&a=1#top',
    { __browserWindowId__: 3 },
    'https://h/p?__browserWindowId__=3&a=1#top',
  ],
  [
    '/lessons/a#1/index.html',
    { z: 'a b!', cache: 1, isContainer: 1 },
    '/lessons/a#1/index.html?isContainer=1&cache=1&z=a%20b%21',
  ],
  [
    'https://h/p?bare&x=1&x=2',
    { gone: undefined, none: null, list: [1, 2] },
    'https://h/p?bare&x=1&x=2&none&list=1&list=2',
  ],
])('%s with the arguments %j becomes %s', (address, values, expected) => {
  expect(writeQuery(address, values)).toBe(expected);
});
