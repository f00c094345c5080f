import { beforeEach, expect, test, vi } from 'vitest';
import { created, FakeWindow, resetFakeShell } from '../../../test/support/fake-shell';
import { studentAppConfig } from '../../config';
import type { BeforeClassBVConfig } from './before-class-view';
import { BeforeClassBvManager } from './before-class-view-manager';

vi.mock('../../monitoring/senders/apm');

let window: FakeWindow;
let manager: BeforeClassBvManager;

beforeEach(() => {
  resetFakeShell();
  studentAppConfig._bootstrap();
  window = new FakeWindow({ width: 1280, height: 800 });
  manager = new BeforeClassBvManager();
  manager.setBW(window);
});

async function open(alias: string, config: Partial<BeforeClassBVConfig> = {}) {
  const view = await manager.createBrowserView({}, { type: 'COMMON_BV', alias, ...config });
  return view!;
}
const layers = () => window.views.map(({ id }) => manager.findById(id)?.name);

test.each<[string, BeforeClassBVConfig['bounds'], number[], number[]]>([
  ['without bounds', undefined, [0, 48, 1280, 752], [0, 48, 1300, 852]],
  ['with the bounds "true"', true, [0, 48, 1280, 752], [0, 48, 1280, 752]],
  ['of a given size', { x: 0, y: 10, width: 800.9, height: 600 }, [0, 10, 800, 600], [0, 10, 1300, 890]],
  [
    'of a given size, static',
    { width: 800, height: 600, staticSize: true },
    [0, 48, 800, 600],
    [0, 48, 800, 600],
  ],
])(
  'a view %s has its place once its page is ready, and after a resize',
  async (_what, bounds, firstBounds, laterBounds) => {
    const view = await open('a', { bounds });
    const place = () => Object.values(view.currentBounds);
    await view.loadURL('https://h/p');
    expect(place()).toEqual([0, 0, 0, 0]);
    view.page.emit('dom-ready');
    expect(place()).toEqual(firstBounds);
    window.setSize(1289, 809);
    expect(place()).toEqual(firstBounds);
    window.setSize(1300, 900);
    expect(place()).toEqual(laterBounds);
  },
);

test.each([undefined, true])(
  'a view with the bounds "%s" takes its place when its page is ready, also if the window was resized before',
  async bounds => {
    const view = await open('shop', { bounds });
    await view.loadURL('https://h/p');
    window.setSize(1300, 900);
    expect(view.currentBounds.width).toBe(0);
    view.page.emit('dom-ready');
    expect(view.currentBounds).toEqual({ x: 0, y: 48, width: 1300, height: 852 });
  },
);

test('a view is hidden when its page fails to load, and shown when it has loaded', async () => {
  const view = await open('shop');
  await view.loadURL('https://h/p');
  const { page } = view;
  const isSeenAfter = (code: number) => {
    page.emit('did-start-loading');
    if (code !== 0) page.emit('did-fail-load', { code, description: '', url: '', isMainFrame: true });
    page.emit('dom-ready');
    return created.views[0]!.isVisible();
  };
  const refusedCode = -102;
  const replacedCode = -3;
  expect([refusedCode, 0, refusedCode, replacedCode].map(isSeenAfter)).toEqual([false, true, false, true]);
});

test('setBackendBV moves a view below the next one, and a code view out of the window', async () => {
  const page = await open('page');
  const game = await open('COCOS', { type: 'CODE_BV' });
  await game.loadURL('/lessons/game/index.html?own=1');
  game.page.emit('dom-ready');
  expect(await manager.setBackendBV('page')).toBe(true);
  expect(layers()).toEqual(['page', 'COCOS']);
  expect(await manager.setBackendBV('COCOS')).toBe(true);
  expect(layers()).toEqual(['COCOS', 'page']);
  expect(game.currentBounds).toEqual({ x: -1279, y: 47, width: 1280, height: 753 });
  manager.setFrontBV(game.id);
  expect(game.currentBounds).toEqual({ x: 0, y: 0, width: 1280, height: 800 });

  // Even a game that is the only view makes room for the home page, and comes back when it is called.
  await manager.destroyBrowserView(page.id);
  expect(await manager.setBackendBV('COCOS')).toBe(false);
  expect(game.currentBounds.x).toBe(-1279);
  manager.setFrontBV('COCOS');
  expect(game.currentBounds.x).toBe(0);
});

test('the address of a view contains its name and window, and what its caller has put there unless that clashes', async () => {
  const view = await open('shop');
  await view.loadURL('https://h/p?z=%C4%E3&BVName=x#top', { query: { isInBV: '0', a: '1' } });
  expect(view.page.url).toMatch(
    new RegExp(
      `^https://h/p\\?BVName=shop&BVParentID=${window.id}&a=1&isInBV=1&os=\\w+&versionCode=\\w*&z=%C4%E3#top$`,
    ),
  );
});

test('destroyAllBV destroys the other views when one of them fails', async () => {
  for (const name of ['a', 'b', 'c']) await open(name);
  created.views[0]!.destroy = () => {
    throw new Error('stuck');
  };
  await manager.destroyAllBV();
  expect(created.views.map(({ isDestroyed }) => isDestroyed)).toEqual([false, true, true]);
  expect(manager.getAllBVs()).toEqual([]);
});
