/** Pages of the home window, the views over them and the main process, joined by named events without a browser. */
import { beforeEach, expect, test, vi } from 'vitest';
import { connectPort } from '../../../test/support/fake-port';
import { created, FakePage, FakeWindow, resetFakeShell } from '../../../test/support/fake-shell';
import { appState, STATE } from '../../base/store/state-hub';
import { createBeforeClassViews } from '../../bridge/page/before-class-views';
import { type PluginPage, relayPluginActions } from '../../bridge/page/home-plugin-actions';
import { runtimeConfig, studentAppConfig } from '../../config';
import { LOAD_ABORTED, ShellError } from '../../shell/tools/errors';
import { BeforeClassBvManager } from './before-class-view-manager';
import { CommonBVBIZ } from './common-views';

vi.mock('../../monitoring/senders/apm');

const HOME_URL = `${runtimeConfig.appHost}/student/home`;

let manager: BeforeClassBvManager;
let home: ConnectedPage;

interface ConnectedPage {
  views: ReturnType<typeof createBeforeClassViews>;
  page: PluginPage;
  closeNotices: unknown[];
}

/** A page with its host object, as its bridge script makes it. */
function connectPage(page: FakePage): ConnectedPage {
  const port = connectPort(page);
  const views = createBeforeClassViews(port);
  const pluginPage: PluginPage = { location: { href: page.url }, parent: undefined };
  pluginPage.parent = pluginPage;
  relayPluginActions(views._event, port, pluginPage);
  const closeNotices: unknown[] = [];
  views.afterTopBVClose(details => closeNotices.push(details));
  return { views, page: pluginPage, closeNotices };
}

/** A page over the home page, which has asked for it. */
async function openPage(name: string): Promise<ConnectedPage & { id: number }> {
  const { id } = await home.views.loadURLByCommonBV(`${HOME_URL}/${name}`);
  return { id, ...connectPage(created.views.at(-1)!.page) };
}

const settle = () => new Promise(resolve => setTimeout(resolve, 5));
const openIds = () => manager.getAllBVs().map(({ id }) => id);

beforeEach(async () => {
  resetFakeShell();
  vi.unstubAllGlobals();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  studentAppConfig._bootstrap();
  const window = new FakeWindow({ width: 1280, height: 800 });
  window.page.url = HOME_URL;
  manager = new BeforeClassBvManager();
  await manager.bootstrap(window);
  new CommonBVBIZ(manager, () => true).bootstrap();
  home = connectPage(window.page);
});

test('closing the page on top tells the one below; the last one tells the home page', async () => {
  const [a, b] = [await openPage('a'), await openPage('b')];
  await home.views.closeTopBV();
  await settle();
  expect(openIds()).toEqual([a.id]);
  expect([a.closeNotices, home.closeNotices]).toEqual([[[]], []]);
  await b.views.closeTopBV();
  await home.views.closeTopBV();
  await settle();
  expect(home.closeNotices).toEqual([[]]);
});

test.each<[args: number[], remainingNames: string[], notifiedPage: string]>([
  [[], ['game'], 'home'],
  [[1, 1], ['a', 'c', 'game'], 'a'],
  [[0, 2], ['a', 'game'], 'a'],
  [[2, 5], ['b', 'c', 'game'], 'home'],
])('closeBV(%j) leaves %j open, keeps games, and tells %s', async (args, remainingNames, notifiedPage) => {
  const pages: Record<string, { id: number; closeNotices: unknown[] }> = { home: { id: 0, ...home } };
  for (const name of ['a', 'b', 'c']) pages[name] = await openPage(name);
  const game = await manager.createBrowserView({}, { type: 'CODE_BV', alias: 'COCOS' });
  pages.game = { id: game!.id, closeNotices: [] };
  home.views.closeBV(...args);
  await settle();
  expect(openIds()).toEqual(remainingNames.map(name => pages[name]!.id));
  expect(pages[notifiedPage]!.closeNotices).toEqual([null]);
});

test('triggerTopBVClose does not close a page that has called beforeTopBVClose, but asks it', async () => {
  const { id, views } = await openPage('form');
  const onClose = vi.fn();
  vi.stubGlobal('postMessage', () => {});
  expect(await home.views.triggerTopBVClose()).toEqual({ hasNext: false });
  const secondForm = await openPage('form');
  secondForm.views.beforeTopBVClose(onClose);
  await settle();
  expect(await home.views.triggerTopBVClose()).toEqual({ hasNext: true });
  expect(onClose).toHaveBeenCalledTimes(1);
  expect(openIds()).toEqual([secondForm.id]);
  // A link leads to the next page, which has not called beforeTopBVClose.
  created.views.at(-1)!.page.emit('did-navigate', `${HOME_URL}/next`);
  expect(await home.views.triggerTopBVClose()).toEqual({ hasNext: false });
  expect(await views.closeBVByID(id)).toBeUndefined();
});

test('a view that a game has opened closes with it, and one that a service page has opened stays', async () => {
  const game = (await manager.createBrowserView({}, { type: 'CODE_BV', alias: 'COCOS' }))!;
  const page = Object.assign(game.page as FakePage, { url: 'file:///packages/game/index.html' });
  await connectPage(page).views.loadURLByCommonBV('https://stranger.example/');
  const shop = await openPage('shop');
  const { id } = await shop.views.loadURLByCommonBV(`${HOME_URL}/pen`);
  await manager.destroyBrowserView(game.id);
  await manager.destroyBrowserView(shop.id);
  await settle();
  expect(openIds()).toEqual([id]);
});

test('a page learns who the student is, reloads the page on top, and closes one by its id', async () => {
  appState.setState(STATE.USER.UID, '21');
  const [a, b] = [await openPage('a'), await openPage('b')];
  const reload = vi.spyOn(manager.findById(b.id)!.page, 'reload');
  expect(await a.views.getUserinfo()).toEqual({ uid: '21' });
  a.views.reloadTopBV();
  await settle();
  expect(reload).toHaveBeenCalledOnce();
  await home.views.closeBVByID(a.id);
  expect(openIds()).toEqual([b.id]);
});

test('loadURLByCommonBV accepts null as the place of the view', async () => {
  expect(await home.views.loadURLByCommonBV(`${HOME_URL}/a`, null as never)).toMatchObject({ errNo: 0 });
});

test.each([
  ['crashes', 'render-process-gone', (page: FakePage) => page.emit('process-gone', { reason: 'crashed' })],
  ['hangs', 'unresponsive', (page: FakePage) => page.emit('unresponsive')],
  [
    'has a broken link',
    'did-fail-load',
    (page: FakePage) =>
      page.emit('did-fail-load', { code: -102, description: '', url: '', isMainFrame: true }),
  ],
])('a page that %s takes no other with it', async (_what, errMsg, failPage) => {
  const [a, b] = [await openPage('a'), await openPage('b')];
  failPage(manager.findById(a.id)!.page as FakePage);
  await settle();
  expect(openIds()).toEqual([b.id]);
  expect(home.closeNotices).toEqual([]);
  failPage(manager.findById(b.id)!.page as FakePage);
  await settle();
  const details = [expect.objectContaining({ id: b.id }), null, [{ errNo: 1, errMsg }]];
  expect(home.closeNotices).toEqual([details]);
});

test.each(['www.shop.example/pens', 'https://no host/'])(
  'the address "%s", which leads to no page, leaves no view over the home page',
  async address => {
    created.prepareView = ({ page }) => {
      page.answer = code => code.includes('responseStatus');
    };
    expect(await home.views.loadURLByCommonBV(address)).toMatchObject({ id: -1, errNo: 1 });
    expect(openIds()).toEqual([]);
  },
);

test('a page that leads to another one while it loads counts as open, unless the other one fails', async () => {
  const leadOn = (failures: object[]) =>
    vi.spyOn(FakePage.prototype, 'loadURL').mockImplementationOnce(async function (this: FakePage) {
      this.emit('did-navigate', '');
      for (const failure of failures) this.emit('did-fail-load', failure as never);
      throw new ShellError('load-failed', 'ERR_ABORTED', { code: LOAD_ABORTED });
    });
  leadOn([]);
  const { id } = await openPage('a');
  expect(openIds()).toEqual([id]);
  leadOn([{ code: -102, description: '', url: '', isMainFrame: true }]);
  expect(await openPage('b')).toMatchObject({ id: -1 });
  expect(openIds()).toEqual([id]);
});

test('a page that the student refreshes twice before it is there counts as open', async () => {
  vi.spyOn(FakePage.prototype, 'loadURL').mockImplementationOnce(async function (this: FakePage) {
    this.isLoading = true;
    setTimeout(async () => {
      this.emit('did-stop-loading');
      await settle();
      this.emit('did-navigate', '');
      this.emit('did-stop-loading');
    });
    throw new ShellError('load-failed', 'ERR_ABORTED', { code: LOAD_ABORTED });
  });
  const { id } = await openPage('a');
  expect(openIds()).toEqual([id]);
});

test('two views that ask the home page at the same time each get their own answer', async () => {
  const pages: ConnectedPage[] = [await openPage('a'), await openPage('b')];
  const { page: secondPage } = created.views.at(-1)!;
  secondPage.url = `${HOME_URL}/next`;
  pages[1] = connectPage(secondPage);
  const replies: ((data: unknown) => void)[] = [];
  home.page.h5PluginAction = (_action, _params, reply) => replies.push(reply!);
  const answers = pages.map(() => vi.fn());
  for (const [index, { page }] of pages.entries())
    page.h5PluginAction!('pay', { at: index }, answers[index]!);
  await settle();
  replies[1]!('second');
  replies[0]!('first');
  await settle();
  expect(answers.map(({ mock }) => mock.calls)).toEqual([[['first']], [['second']]]);
});

test('a page handles actions of other pages but not its own, until it removes its listener', async () => {
  const shop = await openPage('shop');
  vi.stubGlobal('location', { href: created.views.at(-1)!.page.url });
  const { page: askingPage } = await openPage('book');
  const onAction = vi.fn();
  const id = shop.views.onTransferAction(['pay'], (action, params, reply) => {
    onAction(action, params);
    reply('paid');
  });
  const answer = vi.fn();
  const askAll = async () => {
    shop.page.h5PluginAction!('pay', { by: 'shop' }, answer);
    askingPage.h5PluginAction!('sing', {}, answer);
    askingPage.h5PluginAction!('pay', { by: 'book' }, answer);
    await settle();
  };
  await askAll();
  shop.views.removeTransferActionListener(id);
  await askAll();
  expect(onAction.mock.calls).toEqual([['pay', { by: 'book' }]]);
  expect(answer.mock.calls).toEqual([['paid']]);
});

test('a message reaches every page, its sender too, until a page stops listening', async () => {
  const postMessage = vi.fn();
  vi.stubGlobal('postMessage', postMessage);
  const pages = [home, await openPage('a'), await openPage('b')];
  const listeners = pages.map(() => vi.fn());
  const ids = pages.map(({ views }, index) => views.onMessage(listeners[index]!));
  // The same function once more: it goes on listening under its first id.
  home.views.removeMessageListener(home.views.onMessage(listeners[0]!));
  pages[1]!.views.passMessage({ action: 'sold' });
  await settle();
  // Also as a message to each of their windows.
  expect(postMessage.mock.calls).toEqual(pages.map(() => [{ action: 'sold' }, '*']));
  pages[2]!.views.removeMessageListener(ids[2]!);
  pages[1]!.views.passMessage({ action: 'gone' });
  await settle();
  const [sold, gone] = [[{ action: 'sold' }], [{ action: 'gone' }]];
  expect(listeners.map(({ mock }) => mock.calls)).toEqual([[sold, gone], [sold, gone], [sold]]);
});

test('invokeTo calls the handler that is meant for its caller, and reports errors and missing handlers', async () => {
  const { views } = await openPage('shop');
  const name = manager.getAllBVs()[0]!.name;
  const ask = (event: string, ...args: unknown[]) => home.views._event.invokeTo(name, event, ...args);
  views._event.handle('MAIN_WINDOW', 'price', (thing: string) => `${thing}: 5`);
  views._event.handle('broken', () => {
    throw new Error('no');
  });
  expect(await ask('price', 'pen')).toBe('pen: 5');
  expect(await ask('broken')).toMatchObject({ code: 500 });
  await expect(ask('unknown')).rejects.toThrow("No handler registered for 'unknown'");
  expect(await home.views._event.invokeTo('nobody', 'price')).toBeUndefined();
  await expect(home.views._event.invokeTo('main', 'unknown')).rejects.toThrow('No handler registered');
  expect(await home.views._event.invokeTo([name, 'main'], 'price', 'ink').catch(() => 'failed')).toBe(
    'failed',
  );
});
