/** Pages of the home window, the views over them and the main process, joined by named events without a browser. */
import { beforeEach, expect, test, vi } from 'vitest';
import { connectPort } from '../../../test/support/fake-port';
import { created, FakePage, FakeWindow, resetFakeShell } from '../../../test/support/fake-shell';
import { appState, STATE } from '../../base/store/state-hub';
import { createBeforeClassViews } from '../../bridge/page/before-class-views';
import { type PluginPage, relayPluginActions } from '../../bridge/page/home-plugin-actions';
import { runtimeConfig, studentAppConfig } from '../../config';
import { BeforeClassBvManager } from './before-class-view-manager';
import { CommonBVBIZ } from './common-views';

vi.mock('../../monitoring/senders/apm');

const HOME = `${runtimeConfig.appHost}/student/home`;

let manager: BeforeClassBvManager;
let home: Client;

interface Client {
  views: ReturnType<typeof createBeforeClassViews>;
  page: PluginPage;
  activated: unknown[];
}

/** A page with its host object, as its bridge script makes it. */
function clientOf(page: FakePage): Client {
  const port = connectPort(page);
  const views = createBeforeClassViews(port);
  const pluginPage: PluginPage = { location: { href: page.url }, parent: undefined };
  pluginPage.parent = pluginPage;
  relayPluginActions(views._event, port, pluginPage);
  const activated: unknown[] = [];
  views.afterTopBVClose(details => activated.push(details));
  return { views, page: pluginPage, activated };
}

/** A page over the home page, which has asked for it. */
async function open(name: string): Promise<Client & { id: number }> {
  const { id } = await home.views.loadURLByCommonBV(`${HOME}/${name}`);
  return { id, ...clientOf(created.views.at(-1)!.page) };
}

const settled = () => new Promise(resolve => setTimeout(resolve, 5));
const openIds = () => manager.getAllBVs().map(({ id }) => id);

beforeEach(async () => {
  resetFakeShell();
  vi.unstubAllGlobals();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  studentAppConfig._bootstrap();
  const window = new FakeWindow({ width: 1280, height: 800 });
  window.page.url = HOME;
  manager = new BeforeClassBvManager();
  await manager.bootstrap(window);
  new CommonBVBIZ(manager, () => true).bootstrap();
  home = clientOf(window.page);
});

test('closing the page on top tells the one below; the last one tells the home page', async () => {
  const [a, b] = [await open('a'), await open('b')];
  await home.views.closeTopBV();
  await settled();
  expect(openIds()).toEqual([a.id]);
  expect([a.activated, home.activated]).toEqual([[[]], []]);
  await b.views.closeTopBV();
  await home.views.closeTopBV();
  await settled();
  expect(home.activated).toEqual([[]]);
});

test.each<[args: number[], left: string[], told: string]>([
  [[], ['game'], 'home'],
  [[1, 1], ['a', 'c', 'game'], 'a'],
  [[0, 2], ['a', 'game'], 'a'],
  [[2, 5], ['b', 'c', 'game'], 'home'],
])('closeBV(%j) leaves %j open, keeps games, and tells %s', async (args, remaining, notifiedPage) => {
  const pages: Record<string, { id: number; activated: unknown[] }> = { home: { id: 0, ...home } };
  for (const name of ['a', 'b', 'c']) pages[name] = await open(name);
  const game = await manager.createBrowserView({}, { type: 'CODE_BV', alias: 'COCOS' });
  pages.game = { id: game!.id, activated: [] };
  home.views.closeBV(...args);
  await settled();
  expect(openIds()).toEqual(remaining.map(name => pages[name]!.id));
  expect(pages[notifiedPage]!.activated).toEqual([null]);
});

test('triggerTopBVClose does not close a page that has called beforeTopBVClose, but asks it', async () => {
  const { id, views } = await open('form');
  const onClose = vi.fn();
  vi.stubGlobal('postMessage', () => {});
  expect(await home.views.triggerTopBVClose()).toEqual({ hasNext: false });
  const again = await open('form');
  again.views.beforeTopBVClose(onClose);
  await settled();
  expect(await home.views.triggerTopBVClose()).toEqual({ hasNext: true });
  expect(onClose).toHaveBeenCalledTimes(1);
  expect(openIds()).toEqual([again.id]);
  // A link leads to the next page, which has not called beforeTopBVClose.
  created.views.at(-1)!.page.emit('did-navigate', `${HOME}/next`);
  expect(await home.views.triggerTopBVClose()).toEqual({ hasNext: false });
  expect(await views.closeBVByID(id)).toBeUndefined();
});

test('a view that a game has opened closes with it, and one that a service page has opened stays', async () => {
  const game = (await manager.createBrowserView({}, { type: 'CODE_BV', alias: 'COCOS' }))!;
  const page = Object.assign(game.page as FakePage, { url: 'file:///packages/game/index.html' });
  await clientOf(page).views.loadURLByCommonBV('https://stranger.example/');
  const shop = await open('shop');
  const { id } = await shop.views.loadURLByCommonBV(`${HOME}/pen`);
  await manager.destroyBrowserView(game.id);
  await manager.destroyBrowserView(shop.id);
  await settled();
  expect(openIds()).toEqual([id]);
});

test('a page learns who the student is, reloads the page on top, and closes one by its id', async () => {
  appState.setState(STATE.USER.UID, '21');
  const [a, b] = [await open('a'), await open('b')];
  const reload = vi.spyOn(manager.findById(b.id)!.page, 'reload');
  expect(await a.views.getUserinfo()).toEqual({ uid: '21' });
  a.views.reloadTopBV();
  await settled();
  expect(reload).toHaveBeenCalledOnce();
  await home.views.closeBVByID(a.id);
  expect(openIds()).toEqual([b.id]);
});

test('loadURLByCommonBV accepts null as the place of the view', async () => {
  expect(await home.views.loadURLByCommonBV(`${HOME}/a`, null as never)).toMatchObject({ errNo: 0 });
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
  const [a, b] = [await open('a'), await open('b')];
  failPage(manager.findById(a.id)!.page as FakePage);
  await settled();
  expect(openIds()).toEqual([b.id]);
  expect(home.activated).toEqual([]);
  failPage(manager.findById(b.id)!.page as FakePage);
  await settled();
  const details = [expect.objectContaining({ id: b.id }), null, [{ errNo: 1, errMsg }]];
  expect(home.activated).toEqual([details]);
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

test('a view whose first load was replaced by another one is closed if that one fails', async () => {
  vi.spyOn(FakePage.prototype, 'loadURL').mockRejectedValueOnce(new Error('ERR_ABORTED'));
  await open('a');
  expect(openIds()).toHaveLength(1);
  const failure = { code: -102, description: '', url: '', isMainFrame: true };
  (manager.getAllBVs()[0]!.page as FakePage).emit('did-fail-load', failure);
  await settled();
  expect(openIds()).toEqual([]);
});

test('two views that ask the home page at the same time each get their own answer', async () => {
  const pages: Client[] = [await open('a'), await open('b')];
  const { page: second } = created.views.at(-1)!;
  second.url = `${HOME}/next`;
  pages[1] = clientOf(second);
  const replies: ((data: unknown) => void)[] = [];
  home.page.h5PluginAction = (_action, _params, reply) => replies.push(reply!);
  const answers = pages.map(() => vi.fn());
  for (const [index, { page }] of pages.entries())
    page.h5PluginAction!('pay', { at: index }, answers[index]!);
  await settled();
  replies[1]!('second');
  replies[0]!('first');
  await settled();
  expect(answers.map(({ mock }) => mock.calls)).toEqual([[['first']], [['second']]]);
});

test('a page handles actions of other pages but not its own, until it removes its listener', async () => {
  const shop = await open('shop');
  vi.stubGlobal('location', { href: created.views.at(-1)!.page.url });
  const { page: asking } = await open('book');
  const onAction = vi.fn();
  const id = shop.views.onTransferAction(['pay'], (action, params, reply) => {
    onAction(action, params);
    reply('paid');
  });
  const answer = vi.fn();
  const askAll = async () => {
    shop.page.h5PluginAction!('pay', { by: 'shop' }, answer);
    asking.h5PluginAction!('sing', {}, answer);
    asking.h5PluginAction!('pay', { by: 'book' }, answer);
    await settled();
  };
  await askAll();
  shop.views.removeTransferActionListener(id);
  await askAll();
  expect(onAction.mock.calls).toEqual([['pay', { by: 'book' }]]);
  expect(answer.mock.calls).toEqual([['paid']]);
});

test('a message reaches every page, its sender too, until a page stops listening', async () => {
  const toWindow = vi.fn();
  vi.stubGlobal('postMessage', toWindow);
  const pages = [home, await open('a'), await open('b')];
  const listeners = pages.map(() => vi.fn());
  const ids = pages.map(({ views }, index) => views.onMessage(listeners[index]!));
  // The same function once more: it goes on listening under its first id.
  home.views.removeMessageListener(home.views.onMessage(listeners[0]!));
  pages[1]!.views.passMessage({ action: 'sold' });
  await settled();
  // Also as a message to each of their windows.
  expect(toWindow.mock.calls).toEqual(pages.map(() => [{ action: 'sold' }, '*']));
  pages[2]!.views.removeMessageListener(ids[2]!);
  pages[1]!.views.passMessage({ action: 'gone' });
  await settled();
  const [sold, gone] = [[{ action: 'sold' }], [{ action: 'gone' }]];
  expect(listeners.map(({ mock }) => mock.calls)).toEqual([[sold, gone], [sold, gone], [sold]]);
});

test('invokeTo calls the handler that is meant for its caller, and reports errors and missing handlers', async () => {
  const { views } = await open('shop');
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
