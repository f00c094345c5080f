import { afterAll, expect, test, vi } from 'vitest';
import { IN_CLIENT, ON_ANDROID, ON_ANDROID_WITH_MESSAGES, showPage } from '../../test/support/shown-page';

const loadOlder = () => import('../older-page');
const loadNewer = () => import('../page');
afterAll(() => void vi.unstubAllGlobals());

const createTarget = () => ({ module: 'course', page: 'detail', params: '?id=3', title: 'a' });
const KEY = 'qel://course/page/detail?id=3';

test.for([
  ['2.0.9', 'core_openWindow', { pageUrl: '/static/hy/course/detail.html?id=3', title: 'a' }],
  ['2.1.0', 'core_openUrl', { pageKey: KEY, title: 'a' }],
] as const)('an app of version %s opens a page by %s', async ([version, action, param]) => {
  const { sdk, messages } = await showPage(loadOlder, {
    userAgent: ON_ANDROID_WITH_MESSAGES.replace('2.3.4', version),
  });
  void sdk.pageTo(createTarget());
  expect(messages[0]).toMatchObject({ action, param });
});

test('in the client older pages ask for the page by its key, also if they pass the same record again', async () => {
  const { sdk, sentActions } = await showPage(loadOlder, { userAgent: IN_CLIENT });
  const to = createTarget();
  for (const _click of [1, 2]) void sdk.pageTo(to);
  expect(sentActions.map(([action, { pageKey }]) => [action, pageKey])).toEqual([
    ['core_openUrl', KEY],
    ['core_openUrl', KEY],
  ]);
});

test.for<[to: Record<string, unknown>, userAgent: string, expected: unknown]>([
  [createTarget(), 'Chrome', 'https://www.velmora.example/static/hy/course/detail.html?id=3'],
  [{ url: KEY }, IN_CLIENT, 'https://www.velmora.example/static/hy/course/detail.html?id=3'],
  [{ url: 'https://host/x.html' }, 'Chrome', 'https://host/x.html'],
  [{ url: 'https://host/x.html' }, ON_ANDROID_WITH_MESSAGES, { pageUrl: 'https://host/x.html' }],
  [{ url: KEY }, ON_ANDROID_WITH_MESSAGES, { pageKey: KEY }],
])('pageTo(%j) of newer pages, in "%s", opens %j', async ([to, userAgent, expected]) => {
  const { sdk, messages } = await showPage(loadNewer, { userAgent });
  void sdk.pageTo(to);
  const [message] = messages;
  if (typeof expected === 'string') expect(location.href).toBe(expected);
  else expect(message.param).toMatchObject(expected as object);
});

test("the route table is loaded for the page's own environment, and a failed load keeps the last one", async () => {
  const { globals } = await showPage(loadOlder, { userAgent: ON_ANDROID });
  const router = globals.__router__;
  expect(router.getRouteConfUrl()).toMatch(/\/route\/online\/h5\.json\?t=\d+$/);
  let status = 200;
  vi.stubGlobal('fetch', async () => Response.json({ course: 1 }, { status }));
  await router.storeRoutesMap('https://host/a');
  status = 500;
  await expect(router.storeRoutesMap('https://host/a')).rejects.toThrow(
    'get vosk route failed with status: 500, data: {"course":1} ',
  );
  expect(router.getStoredRoutes()).toEqual({ course: 1 });

  const dockerPage = await showPage(loadOlder, {
    userAgent: ON_ANDROID,
    origin: 'https://lin-docker.velmora.example',
  });
  expect(dockerPage.globals.__router__.getRouteConfUrl()).toContain('/route/lin/h5.json');
});
