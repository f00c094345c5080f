import { afterAll, expect, test, vi } from 'vitest';
import { IN_CLIENT, ON_ANDROID, ON_ANDROID_WITH_MESSAGES, showPage } from '../../test/support/shown-page';

/** What both editions have in common: all but `pageTo`, which differs between them. */
type Either = Omit<typeof import('../older-page'), 'pageTo'>;
const loadOlder = (): Promise<Either> => import('../older-page');
const loadNewer = () => import('.');
vi.spyOn(console, 'error').mockImplementation(() => {});
afterAll(() => void vi.unstubAllGlobals());

const readOutcome = (result: Promise<unknown>) =>
  result.then(
    value => ['good', value],
    value => ['bad', value],
  );

const refusal = { callResult: false };
const keyField = { __callbackKey__: 'cbk_1' };

test.for<[answer: object, inOlder: unknown[], inNewer: unknown[]]>([
  [{ code: 200, data: { a: 1 } }, ['good', { a: 1 }], ['good', { a: 1, ...keyField }]],
  [{ code: 200, data: refusal }, ['bad', refusal], ['bad', { ...refusal, ...keyField }]],
  [{ errcode: 200, data: refusal }, ['good', refusal], ['bad', { ...refusal, ...keyField }]],
  [{ code: 200, data: [1] }, ['good', [1]], ['good', [1]]],
  [{ errcode: 404 }, ['bad', { errcode: 404 }], ['bad', { code: 404, ...keyField }]],
  [
    { code: 1, data: { a: 1 } },
    ['good', { code: 1, data: { a: 1 } }],
    ['good', { code: 1, data: { a: 1 }, ...keyField }],
  ],
])('the answer %j gives %j in older pages and %j in newer ones', async ([answer, ...expected]) => {
  for (const [index, load] of [loadOlder, loadNewer].entries()) {
    const { sdk, messages, globals } = await showPage(load, { userAgent: ON_ANDROID_WITH_MESSAGES });
    const onAnswer = vi.fn();
    const pendingOutcome = readOutcome(sdk.fetchImg({ a: 1 }, onAnswer));
    expect(messages).toEqual([{ action: 'core_fetchImg', param: { a: 1 }, callbackKey: 'cbk_1' }]);
    globals.__jsBridge.callback({ callbackKey: 'cbk_1', ...answer });
    expect(await pendingOutcome).toEqual(expected[index]);
    expect(onAnswer).toHaveBeenCalledExactlyOnceWith((expected[index] as unknown[])[1]);
  }
});

test('an action without parameters can take just a callback; only older pages pass on a second answer', async () => {
  for (const [load, times] of [
    [loadOlder, 2],
    [loadNewer, 1],
  ] as const) {
    const { sdk, messages, globals } = await showPage(load, { userAgent: ON_ANDROID_WITH_MESSAGES });
    const onAnswer = vi.fn();
    void sdk.hybrid('core_isLogin', onAnswer);
    expect(messages).toEqual([{ action: 'core_isLogin', param: {}, callbackKey: 'cbk_1' }]);
    for (const code of [200, 200]) globals.__jsBridge.callback({ callbackKey: 'cbk_1', code });
    expect(onAnswer).toHaveBeenCalledTimes(times);
  }
});

test("in the client, older pages read the parent page's reply as an answer, and newer ones as its data", async () => {
  for (const [load, expected] of [
    [loadOlder, ['bad', { code: 404 }]],
    [loadNewer, ['good', { code: 404 }]],
  ] as const) {
    const { sdk, sentActions } = await showPage(load, { userAgent: IN_CLIENT });
    const pendingOutcome = readOutcome(sdk.share({ title: 'a' }));
    expect(sentActions[0]?.[0]).toBe('core_share');
    sentActions[0]?.[2]?.({ code: 404 });
    expect(await pendingOutcome).toEqual(expected);
  }
});

test('if no page around takes actions, a call throws in the older edition and never ends in the newer one', async () => {
  const olderPage = await showPage(loadOlder, { userAgent: IN_CLIENT, isRelayed: false });
  expect(() => olderPage.sdk.hybrid('a')).toThrow('h5PluginAction');
  const { sdk } = await showPage(loadNewer, { userAgent: IN_CLIENT, isRelayed: false });
  expect(await Promise.race([sdk.hybrid('a'), Promise.resolve('silence')])).toBe('silence');
});

const withVersion = (number: string) => ON_ANDROID_WITH_MESSAGES.replace('2.3.4', number);
test.for([
  [withVersion('2.3.4'), 'setStorage', true],
  [withVersion('2.3.3'), 'setStorage', false],
  [withVersion('2.10.1'), 'setStorage', true],
  [withVersion('2.3.4'), 'nobody', false],
  [withVersion('2.1.0'), undefined, true],
  [ON_ANDROID_WITH_MESSAGES.replace('version/12.0', 'version/4.1'), undefined, false],
  [ON_ANDROID, undefined, false],
] as const)('with %s the app is new enough for %s: %s', async ([userAgent, name, expected]) => {
  const { sdk } = await showPage(loadNewer, { userAgent });
  expect(sdk.canUseCommon(name)).toBe(expected);
});

test.for<[name: string, answer: object, inOlder: string[], inNewer: string[]]>([
  ['ends', { code: 200, data: { code: 202 } }, ['complete'], ['complete']],
  ['is missing', { code: 404, data: { code: 404 } }, ['error', 'notFound'], ['error', 'notFound']],
  ['ends, with an answer that has no code', { data: { code: 202 } }, ['complete'], ['error']],
  ['is missing, with an answer that has no data', { code: 404, data: {} }, ['error', 'notFound'], ['error']],
])('handlers that are called for a sound that %s', async ([, answer, ...expected]) => {
  for (const [index, load] of [loadOlder, loadNewer].entries()) {
    const { sdk, messages, globals } = await showPage(load, { userAgent: ON_ANDROID_WITH_MESSAGES });
    const calls: string[] = [];
    const names = ['success', 'complete', 'interrupt', 'error', 'notFound'];
    const handlers = Object.fromEntries(names.map(name => [name, () => calls.push(name)]));
    sdk.audio({ data: { srcName: 'a.mp3' }, ...handlers });
    expect(messages[0].param).toEqual({ playStatus: 1, url: 'a.mp3', loop: 0, interrupt: 1 });
    for (const callbackKey of ['cbk_1', 'cbk_1']) globals.__jsBridge.callback({ callbackKey, ...answer });
    expect(calls).toEqual([...expected[index]!, ...expected[index]!]);
  }
});

test('the share button of a window calls the page each time it is pressed', async () => {
  for (const load of [loadOlder, loadNewer]) {
    const { sdk, messages, globals } = await showPage(load, { userAgent: ON_ANDROID_WITH_MESSAGES });
    const shareCallBack = vi.fn();
    void sdk.windowConfig({ title: 'a', shareCallBack });
    expect(messages[0].param).toEqual({ title: 'a' });
    for (const result of [0, 1]) {
      globals.__jsBridge.callback({ callbackKey: 'core_windowConfig', code: 200, data: { result } });
    }
    expect(shareCallBack.mock.calls).toEqual([[{ result: 0 }], [{ result: 1 }]]);
  }
});

test('in an older page, a confirmed question before leaving closes the window by default', async () => {
  const { sdk, messages, globals } = await showPage(loadOlder, { userAgent: ON_ANDROID_WITH_MESSAGES });
  void sdk.windowConfig({});
  globals.__jsBridge.callback({ callbackKey: 'cbk_1', code: 200, data: { res: 1 } });
  expect(messages[1]).toMatchObject({ action: 'core_exit', param: { backWindow: 1 } });
});

test('openWindow names the native class in which the new window opens', async () => {
  const olderPage = await showPage(loadOlder, { userAgent: ON_ANDROID_WITH_MESSAGES });
  void olderPage.sdk.openWindow();
  void olderPage.sdk.openWindow({ businessData: { classType: { ios: 1 }, a: 2 } });
  const [plainParam, namedParam] = olderPage.messages.map(({ param }) => param);
  expect([Object.keys(plainParam).length, plainParam.businessData]).toEqual([11, null]);
  expect(namedParam.businessData).toEqual({ className_ios: 'WebViewController', a: 2 });

  const { sdk, messages, globals } = await showPage(loadNewer, { userAgent: ON_ANDROID_WITH_MESSAGES });
  void sdk.openWindow({ title: 'a' });
  globals.getOpenWindowClassName = () => ({ className_ios: 'Own' });
  void sdk.openWindow({ title: 'b' });
  delete globals.getOpenWindowClassName;
  expect(messages.map(({ param }) => param)).toEqual([
    { title: 'a', businessData: { className_ios: 'VelmoraWebViewController' } },
    { title: 'b', businessData: { className_ios: 'Own' } },
  ]);
});

test('in the client, commonPay of older pages fails at once, and a callback that throws is called only once', async () => {
  const { sdk, sentActions } = await showPage(loadOlder, { userAgent: IN_CLIENT });
  const onAnswer = vi.fn(() => {
    throw new Error('a mistake in the page');
  });
  expect(await readOutcome(sdk.commonPay({}, onAnswer))).toEqual(['bad', { code: 404, errcode: 404 }]);
  expect([sentActions, onAnswer.mock.calls.length]).toEqual([[], 1]);
});

test('NATIVE_CALLBACK passes unknown events on to other copies, and a listener that removes itself skips no other', async () => {
  const [earlierCallback, laterCallback] = [vi.fn(), vi.fn()];
  const { sdk, globals } = await showPage(
    () => {
      vi.stubGlobal('NATIVE_CALLBACK', earlierCallback);
      return loadNewer();
    },
    { userAgent: ON_ANDROID },
  );
  globals.NATIVE_CALLBACK = laterCallback;
  const nextListener = vi.fn();
  const firstListener = sdk.onPageEnter(() => firstListener.remove());
  sdk.onPageEnter(nextListener);
  globals.NATIVE_CALLBACK({ action_type: 'onPageActive', data: 1 });
  globals.NATIVE_CALLBACK({ action_type: 'other' });
  expect(nextListener).toHaveBeenCalledExactlyOnceWith(1);
  for (const callback of [earlierCallback, laterCallback])
    expect(callback).toHaveBeenCalledExactlyOnceWith({ action_type: 'other' });
});

test('in a browser requests are sent by the page, and one that fails rejects', async () => {
  const { sdk } = await showPage(loadNewer, { userAgent: 'Chrome' });
  const send = vi.fn(async (url: string, _init: RequestInit) =>
    Response.json({ a: 1 }, { status: url.endsWith('/b') ? 200 : 500 }),
  );
  vi.stubGlobal('fetch', send);
  const onAnswer = vi.fn();
  const request = { type: 'post', baseUrl: 'https://host/', url: '/b', params: { q: 1 } };
  expect(await sdk.request(request, onAnswer)).toMatchObject({
    env: 'web',
    errorTips: '',
    status: 200,
    data: { a: 1 },
  });
  expect(send.mock.calls[0]).toMatchObject([
    'https://host/b',
    { method: 'POST', credentials: 'include', body: '{"q":1}' },
  ]);
  const jsonType = 'application/json;charset=UTF-8';
  expect(await sdk.pureRequest({ ...request, headers: { 'Content-Type': jsonType } })).toEqual({ a: 1 });
  await sdk.pureRequest({ ...request, params: 'q=1' });
  const types = send.mock.calls.map(([, { headers }]) => new Headers(headers).get('content-type'));
  expect(types).toEqual(['application/json', jsonType, 'application/x-www-form-urlencoded']);
  await expect(sdk.request({ url: 'https://host/c' }, onAnswer)).rejects.toMatchObject({
    response: { status: 500 },
  });
  expect(onAnswer).toHaveBeenCalledOnce();
});

test('a failure that is passed to a callback causes no unhandled rejection', async () => {
  const onAnswer = vi.fn();
  const olderPage = await showPage(loadOlder, { userAgent: IN_CLIENT });
  void olderPage.sdk.commonPay({}, onAnswer);
  const { sdk, messages, globals } = await showPage(loadNewer, { userAgent: ON_ANDROID_WITH_MESSAGES });
  void sdk.windowConfig({}, onAnswer);
  void sdk.request({ url: '/a' }, onAnswer);
  for (const { callbackKey } of messages) globals.__jsBridge.callback({ callbackKey, code: 404 });
  expect(onAnswer.mock.calls.map(([{ code }]) => code)).toEqual([404, 404, 404]);
});

test('requests that the app sends are recorded in __nativeProxyRequests__', async () => {
  const { sdk, globals } = await showPage(loadNewer, { userAgent: ON_ANDROID_WITH_MESSAGES });
  const request = sdk.core_request({ type: 'POST', url: 'https://host/a?b=%20c', params: { d: 1 } });
  globals.__jsBridge.callback({ callbackKey: 'cbk_1', code: 200, data: { errorTips: 'no network' } });
  await request;
  expect(globals.__nativeProxyRequests__.cbk_1).toMatchObject({
    ...{ id: 'cbk_1', url: 'https://host/a', method: 'post', status: 600 },
    ...{ getData: { b: ' c' }, postData: { d: 1 } },
  });
});
