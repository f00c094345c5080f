import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { IN_CLIENT, ON_ANDROID, ON_IPHONE, showPage } from '../../test/support/shown-page';

type Sdk = typeof import('.');
const load = () => import('.');
const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {});
beforeEach(() => void consoleError.mockClear());
afterAll(() => void vi.unstubAllGlobals());

test.for([
  [IN_CLIENT, 'windows', 'velmora', '273', '6.7.0', true],
  [ON_ANDROID, 'android', 'velmora', '300', '', true],
  ['Mozilla/5.0 (iPad) Q_ELAPP_vc/1', 'ipad', 'unknow', '', '', true],
  ['Mozilla/5.0 (Windows NT 10.0) Chrome/120.0', 'windows', 'unknow', '', '', false],
] as const)('the user agent "%s" is read', async ([userAgent, system, product, code, name, hasTransport]) => {
  const { sdk } = await showPage(load, { userAgent });
  expect(sdk.getSystemInformation()).toBe(system);
  expect([sdk.getProductionName(), sdk.getVersionCode(), sdk.getVersionCodeName()]).toEqual([
    product,
    code,
    name,
  ]);
  expect(sdk.hybrid !== undefined).toBe(hasTransport);
});

test.for([
  ['nothing', undefined],
  ['null', null],
] as const)('no action throws when a page calls it with %s', async ([, nothing]) => {
  const { sdk } = await showPage(load, { userAgent: IN_CLIENT });
  const failures = Object.entries(sdk).flatMap(([name, action]) => {
    try {
      if (typeof action !== 'function' || name === 'transformCacheUrl') return [];
      (action as (argument: unknown) => unknown)(nothing);
      return [];
    } catch (error) {
      return [`${name}: ${error}`];
    }
  });
  expect(failures).toEqual([]);
});

const doNothing = () => {};

test.for<[name: string, call: (sdk: Sdk) => unknown, ...sentActions: [action: string, data: object][]]>([
  ["each action has the key of the page's frame", sdk => sdk.toast({ text: 'a' }), ['toast', { text: 'a' }]],
  [
    'a request always has parameters',
    sdk => sdk.request({ type: 'post', url: '/a' }),
    ['httpRequst', { type: 'post', url: '/a', params: {} }],
  ],
  [
    'setMemory uses short field names',
    sdk => sdk.setMemory({ key: 'a', value: 1 }),
    ['memData', { op: 'set', k: 'a', v: 1, g: undefined }],
  ],
  ['login has an action per kind', sdk => sdk.login({ action: 'mall', data: { a: 1 } }), ['loginMall', {}]],
  ['share sends is_share as text', sdk => sdk.share({ is_share: true }), ['share', { is_share: 'false' }]],
  [
    'a sign-in without a callback',
    sdk => sdk.reLoginDialog({ needCallBack: 0 }),
    ['reLoginDialog', { needCallBack: 0 }],
  ],
  ['a log entry without data', sdk => sdk.commonLog(null as never), ['nlog', {}]],
  ['a video of an unknown type', sdk => sdk.playVideo({ type: 'other' }), ['playVideo', { type: 'other' }]],
  [
    'a dialog with one button',
    sdk => sdk.showDialog({ description: 'a', neutralText: 'b', positiveText: 'c' }),
    ['showDialog', { description: 'a', neutralText: 'b', cancelOutside: undefined }],
  ],
])('an action is sent correctly: %s', async ([, call, ...expected]) => {
  const { sdk, sentActions, globals } = await showPage(load, { userAgent: IN_CLIENT });
  call(sdk);
  const key = { hybrid_sdk_framekey: globals.hybrid_sdk_framekey };
  expect(sentActions.map(([action, data]) => [action, data])).toEqual(
    expected.map(([action, data]) => [action, { ...data, ...key }]),
  );
  expect(consoleError).not.toHaveBeenCalled();
});

test('goBack sends no frame key, and leaves the page only if exit is exactly true', async () => {
  const { sdk, sentActions } = await showPage(load, { userAgent: IN_CLIENT });
  sdk.goBack({ exit: 'true' as never });
  expect(sentActions).toEqual([['webCacheFinishPage', { finishPage: 0 }], ['closeWebCacheVc']]);
});

test.for<[text: string, outcome: false | undefined, call: (sdk: Sdk) => unknown]>([
  ['http type only support post', undefined, sdk => sdk.request({ type: 'get', url: '/a' } as never)],
  ['saveType must be 1 or 2', undefined, sdk => sdk.setStorage({ saveKey: 'a', saveType: 1 } as never)],
  ['errstr is undefined', undefined, sdk => sdk.reLoginDialog({ needCallBack: 1 })],
  ['errstr is undefined', undefined, sdk => sdk.reLoginDialog({ needCallBack: '1' } as never, doNothing)],
  ['toast text is undefined', false, sdk => sdk.toast({} as never)],
  ['calendarWeb data is required', false, sdk => sdk.showCalendar(null as never)],
  ['srcName is undefined', undefined, sdk => sdk.playAudio({ data: { srcName: '   ' } })],
  ['loginForResult callback is not a function', false, sdk => sdk.login({ action: 'for-result' })],
])('an invalid call logs "%s" and sends nothing', async ([text, outcome, call]) => {
  const { sdk, sentActions } = await showPage(load, { userAgent: IN_CLIENT });
  expect(call(sdk)).toBe(outcome);
  expect(consoleError).toHaveBeenCalledExactlyOnceWith(text);
  expect(sentActions).toEqual([]);
});

test('an action logs an error if neither an app nor a page around this one takes it', async () => {
  for (const userAgent of [IN_CLIENT, 'Chrome']) {
    const { sdk } = await showPage(load, { userAgent, isRelayed: false });
    sdk.exitH5();
    expect(consoleError).toHaveBeenLastCalledWith('hybrid is undefined');
  }
  const { sdk } = await showPage(load, { userAgent: IN_CLIENT });
  const foreignParent = {
    get h5PluginAction() {
      throw new Error('another origin');
    },
  };
  vi.stubGlobal('parent', foreignParent);
  sdk.exitH5();
  expect(consoleError).toHaveBeenCalledTimes(3);
});

test('on Android, answers come by the callback name in the address, and a sound keeps its callback until interrupted', async () => {
  const { sdk, frames, globals } = await showPage(load, { userAgent: ON_ANDROID });
  const calls: string[] = [];
  const play = (name: string) =>
    sdk.playAudio({
      data: { srcName: name },
      success: () => calls.push(`${name} plays`),
      interrupt: () => calls.push(`${name} is interrupted`),
    });
  play('first');
  play('second');
  const [firstCallbackName = '', secondCallbackName = ''] = frames.map(
    ({ src }) => src.split('__callback__=')[1],
  );
  expect([firstCallbackName, secondCallbackName].map(name => name.at(-1))).toEqual(['0', '1']);
  globals[firstCallbackName]({ code: 200 });
  globals[secondCallbackName]({ code: 200 });
  globals[firstCallbackName]({ code: 403 });
  expect(calls).toEqual(['first plays', 'second plays', 'first is interrupted']);
  expect([globals[firstCallbackName], typeof globals[secondCallbackName]]).toEqual([undefined, 'function']);
});

test.for([
  ['appWillBecomeActive', ON_IPHONE, ['enter']],
  ['appWillBecomeActive', ON_ANDROID, []],
  ['appDidBecomeActive', ON_ANDROID, ['enter']],
  ['liveVcDidDisappeared', ON_ANDROID, ['end']],
  ['nativeExit', ON_ANDROID, ['exit with ""']],
  [undefined, ON_ANDROID, []],
] as const)('the event "%s" from "%s" calls %j', async ([action_type, userAgent, expected]) => {
  const { sdk, globals } = await showPage(load, { userAgent });
  const calls: string[] = [];
  sdk.listenPageEnter(() => calls.push('enter'));
  sdk.listenPageDestory(() => calls.push('end'));
  sdk.listenNativeExit(data => calls.push(`exit with "${data}"`));
  globals.NATIVE_CALLBACK({ action_type });
  expect(calls).toEqual(expected);
});

test('in the client, an event calls each listener once, and `off` leaves the listeners that the page has added itself', async () => {
  const { sdk, globals } = await showPage(load, { userAgent: IN_CLIENT });
  // The host object of an isolated page.
  const listeners = new Set<(data: unknown) => void>();
  globals.DacetClient = {
    openContextBridge: true,
    addEventListener: (_name: string, listener: () => void) => listeners.add(listener),
    removeEventListener: () => listeners.clear(),
  };
  const [firstListener, secondListener, ownListener] = [vi.fn(), vi.fn(), vi.fn()];
  globals.DacetClient.addEventListener('RetMax', ownListener);
  sdk.on('RetMax', firstListener);
  sdk.on('RetMax', secondListener);
  for (const listener of listeners) listener('news');
  sdk.off('RetMax', firstListener);
  for (const listener of listeners) listener('more');
  sdk.off('RetMax', secondListener);
  for (const listener of listeners) listener('last');
  expect(firstListener.mock.calls).toEqual([['news']]);
  expect(secondListener.mock.calls).toEqual([['news'], ['more']]);
  expect(ownListener).toHaveBeenCalledTimes(3);
});

test.for([
  ['?qelhost=1', 'https://host/a/b', 'qelhost://host/a/b'],
  ['?a=2&qelhost=1', 'host/a', 'qelhost://host/a'],
  ['?qelhost=1', 'https://host/a//b', 'qelhost://b'],
  ['?qelhost=0', 'https://host/a', 'https://host/a'],
  ['', 'https://host/a', 'https://host/a'],
] as const)('transformCacheUrl with the query "%s" turns %s into %s', async ([search, url, expected]) => {
  const { sdk } = await showPage(load, { userAgent: ON_ANDROID, search });
  expect(sdk.transformCacheUrl(url)).toBe(expected);
});
