import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { BridgeScript, MessageEvent, Page, Transferable, View, Window } from '../../src/shell/types';
import { type RealShell, startRealShell } from '../support/real-shell';

let real: RealShell;
let page: Page;

/** Hands the port's functions to the page, as a bridge script would. */
const bridge: BridgeScript = {
  name: 'test bridge',
  getStartValues: () => ({ count: ++startCount, absent: undefined }),
  source: `const port = window.__velmoraPort;
    window.api = { ...port, echoes: [] };
    port.on('echo', (...values) => api.echoes.push(values));`,
};
let startCount = 0;

beforeAll(async () => {
  real = await startRealShell();
  page = real.shell.windows.create({ bridge }).page;
  await page.loadURL(
    real.servePage('<script>seen = [typeof api, typeof __velmoraPort, typeof velmoraCarry]</script>'),
  );
});
afterAll(() => real[Symbol.asyncDispose]());

test("on every load the bridge is complete before the page's first script, which cannot see its port", async () => {
  const countBefore = startCount;
  for (let load = 0; load < 3; load++) {
    expect(await page.executeJavaScript('seen')).toEqual(['object', 'undefined', 'undefined']);
    expect(await page.executeJavaScript('api.startValues.count')).toBe(startCount);
    await page.loadURL(page.url);
  }
  expect(startCount).toBe(countBefore + 3);
});

test('the bridge also works in a page with a strict content security policy', async () => {
  const policyHtml = `<meta http-equiv="content-security-policy" content="default-src 'none'; script-src 'unsafe-inline'">`;
  await page.loadURL(real.servePage(`${policyHtml}<script>startValues = api.startValues</script>`));
  expect(await page.executeJavaScript('startValues.count')).toBe(startCount);
});

test('a page whose policy is enforced runs no injected script, and can still make calls', async () => {
  const { messages, windows } = real.shell;
  onTestFinished(messages.handleSync('double', (_event, n: number) => n * 2));
  windows.obeyPolicies = true;
  const window = windows.create({ bridge });
  onTestFinished(() => {
    windows.obeyPolicies = false;
    window.destroy();
  });
  const policyHtml = `<meta http-equiv="content-security-policy" content="default-src 'nonce-own' https://window.shell">`;
  const scriptsHtml = `<script nonce="own">own = api.requestSync('double', 2)</script><script>slipped = 1</script>`;
  await window.page.loadURL(real.servePage(policyHtml + scriptsHtml));
  expect(await window.page.executeJavaScript('[own, typeof slipped]')).toEqual([4, 'undefined']);
});

test('the bridge is there when the page could not be loaded', async () => {
  await page.loadURL('http://127.0.0.1:9/').catch(() => {});
  expect(await page.executeJavaScript('api.startValues.count')).toBe(startCount);
  await page.loadURL(real.servePage('x'));
});

test('a bridge script that fails is reported by name, and the page still loads', async () => {
  const brokenWindow = real.shell.windows.create({
    bridge: { name: 'broken', source: 'throw new Error("no way")' },
  });
  const whenReported = new Promise<string[]>(resolve =>
    brokenWindow.page.once('bridge-error', (...args) => resolve(args)),
  );
  await brokenWindow.page.loadURL(real.servePage('<title>alive</title>'));
  expect(await whenReported).toEqual(['broken', expect.stringContaining('no way')]);
  expect(await brokenWindow.page.executeJavaScript('document.title')).toBe('alive');
  brokenWindow.destroy();
});

test('messages reach a page whose console was cleared', async () => {
  await page.loadURL(real.servePage('<script>console.clear()</script>'));
  const { session } = page as never as { session: { send(method: string): Promise<unknown> } };
  await session.send('Runtime.discardConsoleEntries');
  page.send('echo', 'still there');
  await expect.poll(() => page.executeJavaScript('api.echoes')).toEqual([['still there']]);
});

test("a page also reports the console lines of other sites' frames in it", async () => {
  const texts: string[] = [];
  onTestFinished(page.on('console-message', ({ text }) => texts.push(text)));
  const innerUrl = real.servePage(`<script>console.log('inner')</script>`, 'localhost');
  await page.loadURL(
    real.servePage(`<script>console.log('outer')</script><iframe src="${innerUrl}"></iframe>`),
  );
  await expect.poll(() => texts).toEqual(['outer', 'inner']);
});

test('one-way messages keep their order over all channels', async () => {
  const { messages } = real.shell;
  const received: Transferable[] = [];
  const stops = ['a', 'b', 'c'].map(channel => messages.on(channel, (_event, n) => received.push(n)));
  await page.executeJavaScript(`for (let n = 0; n < 300; n++) api.send('abc'[n % 3], n)`);
  await expect.poll(() => received.length).toBe(300);
  expect(received).toEqual(Array.from({ length: 300 }, (_, n) => n));
  for (const stop of stops) stop();
});

test('values arrive unchanged in both directions', async () => {
  const plain = { a: undefined, b: null, at: new Date(7), bytes: new Uint8Array([1, 2]), deep: [{ n: -0 }] };
  // So long that it is sent in pieces, some of which end inside a character.
  const value = { ...plain, long: '.😀'.repeat(30_000) };
  const whenReceived = new Promise(resolve =>
    real.shell.messages.once('back', (_event, got) => resolve(got)),
  );
  await page.executeJavaScript(`api.on('there', got => api.send('back', got))`);
  page.send('there', value);
  expect(await whenReceived).toStrictEqual(value);
});

test("a request is answered, or fails with the handler's error, or fails if there is no handler", async () => {
  const { messages } = real.shell;
  onTestFinished(messages.handle('double', (_event, n: number) => n * 2));
  onTestFinished(
    messages.handle('fail', () => {
      throw new Error('not today');
    }),
  );
  expect(() => messages.handle('double', () => 0)).toThrow('"double" has a handler already');
  const request = (code: string) =>
    page.executeJavaScript(`api.request(${code}).catch(error => error.message)`);
  expect(await request(`'double', 21`)).toBe(42);
  expect(await request(`'fail'`)).toBe('not today');
  expect(await request(`'unknown'`)).toBe('nobody answers "unknown"');
  expect(await request(`'double', () => 1`).catch((error: Error) => error.message)).toContain(
    'could not be copied',
  );
});

test('a synchronous request sees the effects of earlier messages', async () => {
  const { messages } = real.shell;
  const store = new Map<string, Transferable>();
  messages.on('set', (_event, key, value) => store.set(key, value));
  onTestFinished(messages.handleSync('get', (_event, key) => store.get(key)));
  const results = await page.executeJavaScript(`
    for (let n = 0; n < 20; n++) { api.send('set', 'k', n); if (api.requestSync('get', 'k') !== n) throw new Error('old'); }
    [api.requestSync('get', 'k'), api.requestSync('get', 'none') === undefined]`);
  expect(results).toEqual([19, true]);
});

test('a message names its sender: page, window, main or nested frame, and address', async () => {
  const senders: Transferable[] = [];
  const stop = real.shell.messages.on('who', event =>
    senders.push([event.page.id, event.window?.id, event.frame]),
  );
  const framedWindow = real.shell.windows.create({ bridge: { ...bridge, runsInNestedFrames: true } });
  const sayingHtml = `<script>api.send('who')</script>`;
  const innerUrls = [real.servePage(sayingHtml), real.servePage(sayingHtml, 'localhost')];
  const outerUrl = real.servePage(
    `${sayingHtml}${innerUrls.map(url => `<iframe src="${url}"></iframe>`).join('')}`,
  );
  await framedWindow.page.loadURL(outerUrl);
  await expect.poll(() => senders.length).toBe(3);
  const expectedSender = (url: string, isMainFrame: boolean) => [
    framedWindow.id,
    framedWindow.id,
    { isMainFrame, url },
  ];
  expect(senders).toEqual(
    expect.arrayContaining([
      expectedSender(outerUrl, true),
      ...innerUrls.map(url => expectedSender(url, false)),
    ]),
  );
  framedWindow.destroy();
  stop();
});

test('a nested frame is answered while it loads, and its bridge knows its address', async () => {
  const answers: Transferable[][] = [];
  onTestFinished(real.shell.messages.handle('ask', () => 'answer'));
  onTestFinished(real.shell.messages.on('told', (_event, ...values) => answers.push(values)));
  const source = `${bridge.source} api.address = location.href;`;
  const framedWindow = real.shell.windows.create({ bridge: { ...bridge, source, runsInNestedFrames: true } });
  const askingUrl = real.servePage(
    `<script>api.request('ask').then(value => api.send('told', value, location.search, api.address))</script>`,
  );
  // Many pages keep the window of a frame before its document has come. Its bridge then begins in an empty one.
  await framedWindow.page.loadURL(
    real.servePage(`<body><iframe src="${askingUrl}?written"></iframe><script>
      const frame = document.createElement('iframe');
      frame.src = '${askingUrl}?kept';
      document.body.append(frame);
      const inner = frame.contentWindow;
    </script>`),
  );
  await expect.poll(() => answers.length).toBe(2);
  expect(answers).toContainEqual(['answer', '?written', `${askingUrl}?written`]);
  framedWindow.destroy();
});

test('an answer reaches the page while its next document is on its way', async () => {
  let continueNavigation = () => {};
  real.shell.network.hooks.onBeforeRequest(async ({ url }) => {
    if (url.endsWith('slow')) await new Promise<void>(resolve => (continueNavigation = resolve));
    return {};
  });
  onTestFinished(real.shell.messages.handle('late', () => 'in time'));
  const whenReceived = new Promise(resolve =>
    real.shell.messages.once('got', (_event, value) => resolve(value)),
  );
  const targetUrl = `${real.servePage('next')}?slow`;
  await page.executeJavaScript(`location.href = '${targetUrl}';
    setTimeout(() => api.request('late').then(value => api.send('got', value)), 100)`);
  expect(await whenReceived).toBe('in time');
  continueNavigation();
  await expect.poll(() => page.url).toBe(targetUrl);
  real.shell.network.hooks.onBeforeRequest(null);
});

test('a reply reaches only the document that has asked, even if that is a frame of another site', async () => {
  const { messages, windows } = real.shell;
  const requests: MessageEvent[] = [];
  const stop = messages.on('ask', event => requests.push(event));
  const { page: framedPage } = windows.create({ bridge: { ...bridge, runsInNestedFrames: true } });
  const askingHtml = `<script>api.send('ask'); onmessage = ({ source }) => source.postMessage(api.echoes.flat(), '*')</script>`;
  await framedPage.loadURL(
    real.servePage(`${askingHtml}<iframe src="${real.servePage(askingHtml, 'localhost')}"></iframe>`),
  );
  await expect.poll(() => requests.length).toBe(2);
  const replyTo = (isMainFrame: boolean, text: string) =>
    requests.find(({ frame }) => frame.isMainFrame === isMainFrame)!.reply('echo', text);
  replyTo(true, 'for the page');
  replyTo(false, 'for the frame');
  const readRepliesScript = `[...api.echoes.flat(), ...await new Promise(done => {
    onmessage = ({ data }) => done(data);
    frames[0].postMessage('', '*');
  })]`;
  await expect
    .poll(() => framedPage.executeJavaScript(`(async () => ${readRepliesScript})()`))
    .toEqual(['for the page', 'for the frame']);

  await framedPage.loadURL(real.servePage('<p>somebody else'));
  replyTo(true, 'for the page before');
  framedPage.send('echo', 'for everybody');
  await expect.poll(() => framedPage.executeJavaScript('api.echoes')).toEqual([['for everybody']]);
  framedPage.window!.destroy();
  stop();
});

test.each<[string, (window: Window, view: View, next: string) => unknown]>([
  ['navigates by itself', (_, view, next) => view.page.executeJavaScript(`location.href = '${next}'`)],
  ['is replaced', (_, view, next) => view.page.loadURL(next)],
  ['is closed', (_, view) => view.destroy()],
  ['is closed with its window', (window, view) => [view, window].map(target => target.destroy())],
])('what a page sends while it %s arrives exactly once', async (_how, leave) => {
  const { messages, windows } = real.shell;
  const saved: Transferable[] = [];
  const stop = messages.on('save', ({ frame }, when, text) =>
    saved.push([when, text.length, new URL(frame.url).host]),
  );
  const window = windows.create();
  const view = windows.createView({ bridge });
  window.addView(view);
  const savingUrl = real.servePage(`<script>
    for (const when of ['pagehide', 'unload']) addEventListener(when, () => api.send('save', when, 'x'.repeat(3e5)));
  </script>`);
  await view.page.loadURL(savingUrl);
  // So long that most of it still waits in the page when the page is left.
  await view.page.executeJavaScript(`api.send('save', 'before', 'x'.repeat(5e5))`);
  await leave(window, view, real.servePage('next', 'localhost'));
  const { host } = new URL(savingUrl);
  const expectedMessages = [['before', 5e5, host], ...['pagehide', 'unload'].map(when => [when, 3e5, host])];
  await expect.poll(() => saved).toEqual(expectedMessages);
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(saved).toEqual(expectedMessages);
  window.destroy();
  stop();
});

test('a page that exchanges large messages does not block those of other pages', async () => {
  const { messages } = real.shell;
  const order: string[] = [];
  const repeat = (_event: MessageEvent, text: string) => {
    order.push('much');
    return text;
  };
  onTestFinished(messages.handle('repeat', repeat));
  onTestFinished(messages.handle('little', () => order.push('little')));
  const otherPage = real.shell.windows.create({ bridge }).page;
  await otherPage.loadURL(real.servePage('other'));
  const whenLargeAnswered = page
    .executeJavaScript(`api.request('repeat', 'x'.repeat(20e6)).then(text => text.length)`)
    .then(length => order.push(`${length} back`));
  for (let count = 0; !order.includes('20000000 back'); count++) {
    await otherPage.executeJavaScript(`api.request('little')`);
    if (count === 0) expect(order).toEqual(['little']);
  }
  await whenLargeAnswered;
  const onTheWayBack = order.slice(order.indexOf('much') + 1, -1);
  expect(onTheWayBack.length).toBeGreaterThan(2);
});

test('50 MB and 100,000 calls in a row arrive, and the next call works', async () => {
  const { messages } = real.shell;
  let callCount = 0;
  messages.on('flood', () => (callCount += 1));
  onTestFinished(messages.handle('size', (_event, text: string) => text.length));
  expect(await page.executeJavaScript(`api.request('size', 'x'.repeat(50e6))`)).toBe(50e6);
  await page.executeJavaScript(`for (let n = 0; n < 100_000; n++) api.send('flood', n)`);
  await expect.poll(() => callCount, { timeout: 20_000 }).toBe(100_000);
  expect(await page.executeJavaScript(`api.request('size', 'x')`)).toBe(1);
}, 180_000);
