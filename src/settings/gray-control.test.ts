import { beforeEach, expect, test } from 'vitest';
import { appState, STATE } from '../base/store/state-hub';
import { createDeferred } from '../base/tools/deferred';
import { OSKAL_KEY, VANTOR_KEY } from '../vocabulary';
import { GrayControl } from './gray-control';
import { getSignedInUid } from './service-request';
import { VantorConfig } from './strategy-client';
import { OskalConfig } from './switch-client';

/** Records by key, members of a record by "key.member". */
class Store {
  readonly records: Record<string, Record<string, unknown>> = {};
  get(key: string): unknown {
    const [record = '', member] = key.split('.');
    return member ? this.records[record]?.[member] : this.records[record];
  }
  set(key: string, value: unknown): void {
    const [record = '', member] = key.split('.');
    if (member) this.records[record] = { ...this.records[record], [member]: value };
    else this.records[record] = structuredClone(value) as Record<string, unknown>;
  }
}

type Answer = Record<string, unknown> | 'fail';

let store: Store;
let answers: { switches: Answer; settings: Record<string, Answer>; heldUntil?: Promise<void> };
let requests: { url: string; fields: [string, unknown][] }[];

beforeEach(() => {
  store = new Store();
  answers = { switches: {}, settings: {} };
  requests = [];
});

const createMatchedSwitch = (value: unknown) => ({ match: 1, val: JSON.stringify(value) });

/** A run of the client over the store that earlier runs have left. */
function startRun({ forcedSwitches = {}, uid = 'u1' } = {}) {
  const post = async (url: string, form: FormData) => {
    requests.push({ url, fields: [...form] });
    const answer = url.includes('/vantor/') ? answers.settings[String(form.get('key'))] : answers.switches;
    await answers.heldUntil;
    if (answer === undefined || answer === 'fail') throw new Error('no answer');
    return { errNo: 0, data: answer };
  };
  const getUid = () => uid;
  const control = new GrayControl(
    new OskalConfig({ store, post, getUid, forcedSwitches }),
    new VantorConfig({ store, post, getUid, getCookie: () => 'RIROVO=a' }),
    getUid,
  );
  control.setInitConfig();
  return control;
}

test('only some gray switches keep their value after a restart', async () => {
  answers.switches = {
    [OSKAL_KEY.PC_BW_MANAGER]: createMatchedSwitch(1),
    [OSKAL_KEY.PC_ZOZODAD_REFACTOR]: createMatchedSwitch(1),
    [OSKAL_KEY.DISABLED_AI]: createMatchedSwitch(0),
  };
  await startRun().whenLogin('u1');

  const nextRun = startRun();
  expect(nextRun.queryGrayConfig(OSKAL_KEY.PC_BW_MANAGER)).toBe(1);
  expect(nextRun.queryGrayConfig(OSKAL_KEY.PC_ZOZODAD_REFACTOR)).toBeUndefined();
  expect(nextRun.queryGrayConfig(OSKAL_KEY.DISABLED_AI)).toBe(1);
});

test.each([
  ['a number', createMatchedSwitch(2), 2],
  ['a record', createMatchedSwitch({ a: 1 }), { a: 1 }],
  ['not for this user', { match: 0, val: '1' }, 0],
  ['missing', undefined, 0],
  ['no JSON', { match: 1, val: '{' }, 0],
])('an answer that is %s replaces the default of a switch', async (_, entry, expected) => {
  answers.switches = { [OSKAL_KEY.DISABLED_AI]: entry };
  const control = startRun();
  await control.whenLogin('u1');
  expect(control.queryGrayConfig(OSKAL_KEY.DISABLED_AI)).toEqual(expected);
  expect(store.get(`OSKAL_CONFIG.${OSKAL_KEY.DISABLED_AI}`)).toEqual(expected);
  expect(store.records.GRAY_CONFIG).toMatchObject({ ENABLE_AI: !expected, ENABLE_NSOCK: 0 });
});

test('a failed fetch changes nothing and is not repeated for the same user', async () => {
  answers.switches = 'fail';
  const control = startRun();
  await control.whenLogin('u1');
  await control.whenLogin('u1');
  expect(requests).toHaveLength(1);
  expect(control.queryGrayConfig(OSKAL_KEY.DISABLED_AI)).toBe(1);
  await control.whenLogin('u2');
  await control.whenLogin('u1');
  expect(requests).toHaveLength(3);
});

test('an answer that comes late changes nothing for the student who has signed in since', async () => {
  const control = startRun();
  const { promise: heldUntil, resolve: releaseAnswer } = createDeferred();
  const createSwitches = (value: number) => ({
    [OSKAL_KEY.DISABLED_AI]: createMatchedSwitch(value),
    [OSKAL_KEY.ZOZODAD_OPTIMIZE]: createMatchedSwitch(value),
  });
  answers = { ...answers, switches: createSwitches(0), heldUntil };
  const lateLogin = control.whenLogin('u1');
  answers = { ...answers, switches: createSwitches(1), heldUntil: undefined };
  await control.whenLogin('u2');
  releaseAnswer();
  await lateLogin;
  expect(control.queryGrayConfig(OSKAL_KEY.DISABLED_AI)).toBe(1);
  expect(control.queryGrayConfig(OSKAL_KEY.ZOZODAD_OPTIMIZE)).toMatchObject({ open: 1 });
});

test('a forced value wins over every other', async () => {
  answers.switches = { [OSKAL_KEY.PC_BW_MANAGER]: createMatchedSwitch(0) };
  const control = startRun({ forcedSwitches: { [OSKAL_KEY.PC_BW_MANAGER]: 7 } });
  await control.whenLogin('u1');
  expect(control.queryGrayConfig(OSKAL_KEY.PC_BW_MANAGER)).toBe(7);
  expect(store.get(`OSKAL_CONFIG.${OSKAL_KEY.PC_BW_MANAGER}`)).toBe(7);
});

test('all parts of the in-class optimisation are on if it is open, whatever the service says of them', async () => {
  answers.switches = { [OSKAL_KEY.ZOZODAD_OPTIMIZE]: createMatchedSwitch({ open: 1, preDownload: 0 }) };
  const control = startRun();
  await control.whenLogin('u1');
  const expected = { open: 1, cosCpy: 1, preDownload: 1, classStep: 1 };
  expect(control.queryGrayConfig(OSKAL_KEY.ZOZODAD_OPTIMIZE)).toEqual(expected);
});

test('the request for switches contains its fields in the expected order', async () => {
  await startRun().whenGoClass('77');
  const names = requests[0]!.fields.map(([name]) => name);
  expect(names).toEqual(['switchKeys', 'uid', 'os', 'vc', 'appId', 'lessonId']);
  expect(requests[0]!.fields[0]![1]).toBe(
    '["IsCloseWebFileProtocol","pc_video_render_d3d_live","pc_video_render_d3d_replay"]',
  );
});

test('the switches of a lesson are requested once for each student', async () => {
  const control = startRun();
  for (const uid of ['u1', 'u1', 'u2']) {
    await control.whenLogin(uid);
    await control.whenGoClass('77');
  }
  expect(requests.filter(({ fields }) => fields.some(([name]) => name === 'lessonId'))).toHaveLength(2);
});

test('one Vantor setting is read even if the other one is invalid', async () => {
  const config = '{"pcvelmora":{}}';
  answers.settings = {
    [VANTOR_KEY.PC_GLOBAL_CONFIG]: { val: config },
    [VANTOR_KEY.BW_BV_PERFORMANCE]: { val: '{' },
  };
  const control = startRun();
  await control.whenReady();
  expect(control.queryVantorConfig(VANTOR_KEY.PC_GLOBAL_CONFIG)).toBe(config);
  expect(control.queryVantorConfig(VANTOR_KEY.BW_BV_PERFORMANCE)).toEqual({ hit: 0, list: [] });
});

test('nothing is fetched before the first sign-in', async () => {
  expect(appState.getState(STATE.USER.UID)).toBe('0');
  expect(getSignedInUid()).toBeUndefined();
  await startRun({ uid: '' }).whenReady();
  expect(requests).toEqual([]);
});

test('queryConfigFromOskal fetches a single switch, converts it with resultHandle, and stores it', async () => {
  answers.switches = { extra: createMatchedSwitch(5) };
  const control = startRun();
  const resultHandle = (data?: Record<string, unknown>) => (data?.extra as { val: string } | undefined)?.val;
  expect(await control.queryConfigFromOskal({ queryKey: 'extra', resultHandle })).toBe('5');
  expect(control.queryGrayConfig('extra')).toBe('5');
});
