/** The analytics package in a plain browser: what it records, and that the page works whichever of its hosts fails. */
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { analytics, peer } from '../../service/peers/analytics';
import { type Peer, Service } from '../../service/server';
import { type PlainBrowser, type PlainPage, startPlainBrowser } from '../support/plain-browser';

/** What an app answers, by action. On a developer's computer pages ask the local server instead of an app. */
const appAnswers: Record<string, unknown> = {};
const app: Peer = {
  name: 'app',
  routes: [
    {
      method: 'GET',
      path: /^\/hybridaction\/(\w+)$/,
      answer: (_request, match) => ({
        headers: { 'content-type': 'text/html' },
        body: `<p>${JSON.stringify(appAnswers[match![1]!] ?? {})}</p>`,
      }),
    },
  ],
};

let browser: PlainBrowser;
let service: Service;
let page: PlainPage;

beforeAll(async () => {
  browser = await startPlainBrowser();
});
afterAll(() => browser[Symbol.asyncDispose]());

/** Each test has a port, and thus an origin, of its own, for which the browser has stored nothing yet. */
beforeEach(async () => {
  service = await new Service([peer, app]).start();
});
afterEach(async () => {
  Object.assign(analytics, {
    state: 0,
    md5: 'first',
    faults: {},
    points: [{ point_name: 'course_clicked' }],
  });
  await page.close();
  await service.close();
});

const openPage = async (query = '') => {
  page = await browser.open(`${service.origin}/student/courses${query}`);
};
const findRequests = (path: string) => service.requests.filter(request => request.path === path);
const listRecords = (collectorPath = '/nlogtj/h5') => findRequests(collectorPath).map(({ query }) => query);
const findRecords = (name: string, collectorPath?: string) =>
  listRecords(collectorPath).filter(record => record.name === name);
const waitForRecord = async (name: string, count = 1) => {
  await expect.poll(() => findRecords(name).length).toBe(count);
  return findRecords(name).at(-1)!;
};

test('page views, visible elements and clicks are recorded with the fields that the rules name', async () => {
  await openPage();
  const pageShow = await waitForRecord('$PageShow');
  expect(pageShow).toMatchObject({
    zpID: 'courses',
    pageUUID: '/student/courses',
    plat: 'courses',
    act: 'view',
  });
  expect(pageShow.i).toMatch(/^[0-9a-f]{32}$/);
  expect(pageShow).not.toHaveProperty('un');

  await waitForRecord('banner_shown');
  await expect.poll(() => findRecords('course_seen').map(({ course }) => course)).toContain('数学思维');
  await page.run('scrollTo(0, document.body.scrollHeight)');
  await expect.poll(() => findRecords('course_left').map(({ course }) => course)).toContain('数学思维');
  await page.run('scrollTo(0, 0)');
  await expect
    .poll(() => findRecords('course_seen').filter(({ course }) => course === '数学思维').length)
    .toBe(2);
  expect(findRecords('banner_shown')).toHaveLength(1);

  await page.run('QelAnalytics.stats.clearCache()');
  await waitForRecord('banner_shown', 2);

  // Only the second click becomes a record: the rule asks for a price above 0, and the first course is free.
  await page.click('[data-name=趣味阅读] button');
  await page.click('[data-name=数学思维] button');
  expect(await waitForRecord('course_clicked')).toMatchObject({
    course: '数学思维',
    lnc: '点击课程',
    conVersion: '3',
  });

  await page.run('fePagePause()');
  expect(Number((await waitForRecord('$PageHide')).event_duration)).toBeGreaterThan(0);
});

test('once the service masks telephone numbers, no record has one in clear, not even the first', async () => {
  analytics.state = 1;
  await openPage();
  await page.run(
    `QelAnalytics.stats.track('early', { phone: ' 13800138006 ', more: '{"tel":"13800138006"}' })`,
  );
  const early = await waitForRecord('early');
  expect(early.phone).toMatch(/^[0-9a-f]{2}(_[0-9a-f]{2}){10}$/);
  expect(early.more).toBe(JSON.stringify({ tel: early.phone }));
  await waitForRecord('banner_shown');
  await page.click('#adviser');
  expect((await waitForRecord('adviser_called')).phone).toBe(early.phone);
  expect(JSON.stringify(listRecords())).not.toContain('13800138006');
  expect(findRequests('/stats/EncodeSwitch.json')).toHaveLength(1);
});

test('records of a page that closes before the service has said whether to mask are sent masked', async () => {
  analytics.faults = { switch: 'hang' };
  await openPage();
  await page.run(`QelAnalytics.stats.track('bought', { phone: '13800138006' })`);
  await expect.poll(() => findRequests('/stats/EncodeSwitch.json').length).toBe(1);
  await page.run(`void (location.href = 'about:blank')`);
  expect((await waitForRecord('bought')).phone).toMatch(/^[0-9a-f]{2}_/);
  await waitForRecord('$PageHide');
});

test('a page that stays open after a pagehide masks later records only if the service says so', async () => {
  analytics.faults = { switch: 'hang' };
  await openPage();
  const track = (name: string) => page.run(`QelAnalytics.stats.track('${name}', { phone: '13800138006' })`);
  await track('looked');
  await page.run(`dispatchEvent(new Event('pagehide'))`);
  expect((await waitForRecord('looked')).phone).not.toBe('13800138006');
  // If the service doesn't answer for three seconds, nothing is masked.
  await delay(3500);
  await track('bought');
  expect((await waitForRecord('bought')).phone).toBe('13800138006');
});

test('rules are downloaded again only when their digest has changed', async () => {
  const openAndWait = async (count: number) => {
    await openPage();
    await waitForRecord('banner_shown', count);
  };
  await openAndWait(1);
  await page.close();
  await openAndWait(2);
  expect(findRequests('/stats/files/courses.json')).toHaveLength(1);
  analytics.md5 = 'second';
  await page.close();
  await openAndWait(3);
  expect(findRequests('/stats/files/courses.json')).toHaveLength(2);
});

test('a page that configures the package itself sends all records in order, even those from before', async () => {
  await openPage('?manual');
  await page.run(`{
    const { stats } = QelAnalytics;
    stats.track('first');
    stats.config({ zpID: 'courses', env: 'development', buildInTraking: false });
    stats.track(7);
    stats.init();
    stats.global({ channel: 'home', paid: 'not so' });
    stats.login('21');
    stats.stop();
    stats.track('second', { channel: 'own' });
  }`);
  const listSent = () => listRecords('/nlogtj/h5_test').filter(({ name }) => !/banner|course/.test(name!));
  await expect.poll(() => listSent().length).toBe(1);
  await page.run('QelAnalytics.stats.start()');
  await expect.poll(() => listSent().length).toBe(2);
  expect(listSent()).toMatchObject([
    { name: 'first', channel: 'home', paid: '21' },
    { name: 'second', channel: 'own', paid: '21' },
  ]);
});

test('invalid arguments cause no error in the page, and valid records still arrive', async () => {
  await openPage('?manual');
  const failures = await page.run(`(async () => {
    const failures = [];
    onunhandledrejection = onerror = event => void failures.push(String(event.reason ?? event));
    const { stats } = QelAnalytics;
    const ring = {};
    ring.ring = ring;
    const odd = [undefined, null, 0, '', 'x'.repeat(1e6), [], ring, () => {}, Symbol('s'), 1n, '\\ud800', new Proxy({}, { get() { throw 1; }, ownKeys() { throw 2; } })];
    const calls = ['config', 'configAuto', 'global', 'setCuid', 'login', 'track', 'pageShow', 'pageHide', 'init'];
    for (const round of [1, 2]) {
      for (const name of calls) {
        for (const value of odd) {
          if (name === 'init' && (round === 1 || value !== undefined)) continue;
          try { stats[name](value, value); } catch (error) { failures.push(name + ' ' + typeof value + ': ' + error); }
        }
      }
    }
    for (const value of odd) stats.track('odd', { value });
    stats.config({ zpID: 'courses', env: 'production' });
    stats.track('sound', { value: 1 });
    await new Promise(resolve => setTimeout(resolve, 500));
    return failures;
  })()`);
  expect(failures).toEqual([]);
  expect(await waitForRecord('sound')).toMatchObject({ value: '1' });
});

/** The records that still arrive when one of the hosts fails, in whichever way. */
const ARRIVING_RECORDS: [host: keyof typeof analytics.faults, arriving: string[]][] = [
  // The index could name another collector, so no record is sent without it.
  ['index', []],
  ['rules', ['$PageShow']],
  ['switch', ['$PageShow', 'banner_shown']],
  ['collector', ['$PageShow', 'banner_shown']],
];
const FAULT_KINDS = ['hang', 'fail', 'garbage'] as const;

test.for(ARRIVING_RECORDS.flatMap(([host, arriving]) => FAULT_KINDS.map(kind => ({ host, kind, arriving }))))(
  'a page goes on when the $host host answers with "$kind"',
  async ({ host, kind, arriving }) => {
    analytics.faults = { [host]: kind };
    await openPage();
    await page.run(
      `window.failures = []; onerror = onunhandledrejection = event => failures.push(String(event))`,
    );
    // An index that can't be read counts as one without rules.
    const expected = host === 'index' && kind === 'garbage' ? ['$PageShow'] : arriving;
    for (const name of expected) await waitForRecord(name);
    await page.click('[data-name=数学思维] button');
    expect(await page.run(`QelAnalytics.stats.track('still', { a: 1 }), failures`)).toEqual([]);
    expect(page.dialogs).toEqual([]);
  },
);

test('a test run reports each step of a click, and afterwards the client has its own id again', async () => {
  await openPage();
  const { i } = await waitForRecord('$PageShow');
  await page.close();
  await openPage('?isTrackTest=1&connectCode=27');
  await expect
    .poll(() => page.run(`document.querySelector('.tool-test-status')?.textContent`))
    .toBe('测试中...');
  await page.click('[data-name=数学思维] button');
  const collectorPath = '/nlogtj/h5_tool_test';
  await expect.poll(() => findRecords('course_clicked', collectorPath).length).toBe(1);
  const { gid } = findRecords('course_clicked', collectorPath)[0]!;
  expect(gid).toHaveLength(32);
  expect(findRecords('course_clicked', collectorPath)[0]).toMatchObject({ i: '27' });
  const listSteps = () =>
    findRequests('/qel-track/config-center/grabBagReportUrl')
      .map(({ body }) => JSON.parse(body))
      .filter(step => step.gid === gid);
  await expect.poll(() => listSteps().length).toBe(5);
  expect(
    listSteps()
      .map(({ SegT }) => SegT)
      .sort(),
  ).toEqual(['1', '2', '3', '4', '5']);
  expect(listSteps()[0]).toMatchObject({ SegId: 'h5_c', name: 'course_clicked', i: 27, zpID: 'courses' });

  await page.run('QelAnalytics.stats.qa.endTest()');
  await page.run(`QelAnalytics.stats.track('after')`);
  expect(await waitForRecord('after')).toMatchObject({ i });

  // A tester may also close the page without ending the run. The next page without a connect code ends it.
  await page.close();
  await openPage('?isTrackTest=1&connectCode=27');
  await expect.poll(() => page.run('QelAnalytics.stats.getCuid()')).toBe('27');
  await page.close();
  await openPage();
  await page.run(`QelAnalytics.stats.track('later')`);
  expect(await waitForRecord('later')).toMatchObject({ i });
});

test.for([
  ['an unknown code', {}, 5, '连接码无效'],
  ['a platform that is down', { tracking: 'fail' }, 27, 'network error'],
  ['a platform that is silent', { tracking: 'hang' }, 27, 'network error'],
  ['a platform that answers nonsense', { tracking: 'garbage' }, 27, 'network error'],
] as const)('with %s no test run starts, and records are sent as usual', async ([, faults, code, text]) => {
  analytics.faults = faults;
  await openPage(`?isTrackTest=1&connectCode=${code}`);
  await expect.poll(() => page.dialogs).toEqual([text]);
  await page.run(`QelAnalytics.stats.track('after')`);
  expect((await waitForRecord('after')).i).toMatch(/^[0-9a-f]{32}$/);
});

test('five quick taps start and end a test run, four do nothing', async () => {
  await openPage();
  await page.run(`{
    window.qa = QelAnalytics.stats.qa;
    window.tap = count => { while (count--) dispatchEvent(new Event('touchstart')); };
    qa.addEventHandler();
    qa.bindGlobalCuid();
  }`);
  await page.run('tap(4)');
  await delay(400);
  expect(await page.run('qa.isActive')).toBe(false);
  await page.run('tap(5)');
  await expect.poll(() => page.run('qa.isActive')).toBe(true);
  await delay(400);
  await page.run('tap(5)');
  await expect.poll(() => page.run('qa.isActive')).toBe(false);
  expect(page.dialogs).toEqual(['请输入连接码绑定测试平台', expect.stringContaining('是否结束此次测试？')]);
  expect(await page.run('QelAnalytics.stats.getCuid()')).toMatch(/^[0-9a-f]{32}$/);
});

test('an app around the page sends its records, and can start a test run', async () => {
  appAnswers.qelTrackerStatisticsAction = { isSuc: 1 };
  appAnswers.tracker_getTestToolInfo = { isTrackTest: 1, connectCode: 27 };
  onTestFinished(() => {
    for (const action of Object.keys(appAnswers)) delete appAnswers[action];
  });
  await openPage('?manual');
  await page.run(`{
    const { stats } = QelAnalytics;
    stats.config({ zpID: 'courses', env: 'production', waitNativeCbkTimeout: 5000 });
    stats.init();
    stats.track('by_app', { course: '书法', model: 'dropped' });
  }`);
  const appRecords = () =>
    findRequests('/hybridaction/qelTrackerStatisticsAction')
      .map(({ query }) => JSON.parse(query.data!))
      .filter(({ event }) => event === 'by_app');
  await expect
    .poll(appRecords)
    .toMatchObject([{ actionType: 'view', params: { course: '书法', zpID: 'courses' } }]);
  expect(appRecords()[0].params).not.toHaveProperty('model');
  await expect.poll(() => page.run(`QelAnalytics.stats.qa.isActive`)).toBe(true);
  expect(await page.run('QelAnalytics.stats.getCuid()')).toBe('27');
  expect(listRecords()).toEqual([]);
});

test("only messages from the platform and the test host load or remove the testers' script", async () => {
  await openPage();
  await page.run('QelAnalytics.stats.addMessagePlat()');
  const post = (origin: string, data: unknown) =>
    page.run(`dispatchEvent(new MessageEvent('message', ${JSON.stringify({ origin, data })}))`);
  const isLoaded = () => page.run(`document.getElementById('visionId') !== null`);
  await post('https://elsewhere.example', { loaded: true });
  await post(service.origin, {});
  expect(await isLoaded()).toBe(false);
  await post(service.origin, { loaded: true });
  expect(await isLoaded()).toBe(true);
  await post(service.origin, { loaded: true });
  expect(await isLoaded()).toBe(false);
});

test.for([
  ["tells the student's id", 'reply({ uid: 21 })', '21'],
  ['does not answer', '', undefined],
] as const)('a tip over the lesson is recorded when the classroom page %s', async ([, script, paid]) => {
  const settings = {
    VITE_ANALYTICS_URL: `${service.origin}/nlogtj/h5`,
    VITE_ANALYTICS_RULES: service.origin,
    VITE_ANALYTICS_PROJECT: 'courses',
  };
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('../../pages/overlays/live/tracker.ts', import.meta.url))],
    bundle: true,
    globalName: 'Tracker',
    define: { 'import.meta.env': JSON.stringify(settings) },
    write: false,
  });
  await openPage('?manual');
  await page.run(`window.EV2Client = { invokeEmitOn: {
    on: () => () => {},
    emit: (question, _, reply) => {
      if (question === 'getBaseMixInfo' && window.isInUse) setTimeout(() => { ${script} }, 100);
    },
  } }`);
  await page.run(`${outputFiles[0]!.text}
    Tracker.startTracker();
    window.isInUse = true;
    Tracker.requestStudentId();
    Tracker.trackAppView({ name: 'tip_seen' });`);
  expect((await waitForRecord('tip_seen')).paid).toBe(paid);
});
