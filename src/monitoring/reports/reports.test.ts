import { beforeEach, expect, test, vi } from 'vitest';
import { fakeNetwork, localData } from '../../../test/support/reporting';
import { appState, STATE } from '../../base/store/state-hub';
import { studentAppConfig } from '../../config';
import { apmTool } from '../senders/apm';
import { ActionReport } from './action-report';
import { countDispatchLog } from './dispatch-counters';
import { GoClassTrackingService } from './go-class-tracking';
import { healthInstance, performanceInstance, signInstance, tracingInstance } from './reports';

vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));
vi.mock('../../base/http/net-request', () => import('../../../test/support/reporting'));
vi.mock('../system/system', () => ({
  systemAdapter: {
    getDeviceInfo: async () => ({ appName: 'Velmora', sp: 'windows', cpuLogicNumber: 8 }),
    queryPerfromance: async () => ({
      cpu: 12.5,
      totalMemory: '16384.20',
      freeMemory: '900.90',
      memoryUsage: '512.40',
      appUseInfo: { cpu: 30.7, ram: 512.4, peak: 600, private: 0 },
    }),
  },
}));

const goodAnswer = fakeNetwork.answer;

beforeEach(() => {
  fakeNetwork.sentRequests.length = 0;
  fakeNetwork.answer = goodAnswer;
  appState.reset();
  appState.setState(STATE.USER.UID, '1001');
});

/** Reporters aren't waited for; their reports are here a moment later. */
const waitForRecords = async (count: number) => {
  await vi.waitFor(() => expect(fakeNetwork.sentRequests.length).toBe(count));
  return fakeNetwork.sentRequests.map(({ record }) => record);
};

test('a metric contains the student, the lesson and the device, with defaults outside of a class', async () => {
  performanceInstance.metricsReport({ hi: 5 });
  const [record] = await waitForRecords(1);
  expect(record).toEqual({
    uid: '1001',
    crt: '0',
    cd: '0',
    ld: '-1',
    an: 'Velmora',
    av: 'default',
    vc: 'default',
    i: '',
    sp: 'windows',
    sv: 'default',
    n: 'WIFI',
    syscpu: 'default',
    syscpunum: 8,
    sysgpu: 'default',
    hi: 5,
    t: expect.stringMatching(/^\d{13}$/),
  });
  expect(fakeNetwork.sentRequests[0]?.url.search).toBe('?logType=tuvo_pf&authKey=tamrexu');
});

test('a failed view also reports performance figures, and the last error is kept until it was sent', async () => {
  appState.setState(STATE.APP.APM_EE, 'page lost');
  fakeNetwork.answer = async () => ({ status: 500, body: '<html>' });
  performanceInstance.bwbvReport({ hookid: 1, name: 'room', time: 0 });
  performanceInstance.bwbvReport({ hookid: -2, name: 'room', time: 40 });
  const records = await waitForRecords(3);
  expect(records.find(record => record.whookid === 1)).not.toHaveProperty('wloadtimer');
  expect(records.find(record => record.whookid === -2)).toMatchObject({
    wbrowerid: expect.stringMatching(/^room_\d{13}$/),
    wbus: 5,
    wloadtimer: 40,
  });
  expect(records.find(record => !record.whookid)).toMatchObject({
    cp: 30,
    om: 51.2,
    memt: 16384,
    memc: 512,
    ee: 'page lost',
  });
  expect(appState.getState(STATE.APP.APM_EE)).toBe('page lost');

  fakeNetwork.answer = goodAnswer;
  await performanceInstance.performanceLog(-1, { hi: 5 });
  expect(appState.getState(STATE.APP.APM_EE)).toBe('page lost');
  await performanceInstance.performanceLog(0);
  expect(appState.getState(STATE.APP.APM_EE)).toBe('');
});

test('a signal is reported for its step and for its source, each time under the current student', async () => {
  const signal = { sig_v: 1, sig_no: 42, trace_id: 'T', lesson_id: 9, room_id: 3 };
  await signInstance.signLogUpload(signal, 2, 'LOCAL');
  appState.setState(STATE.USER.UID, '2002');
  await signInstance.signLogUpload(
    JSON.stringify({ sig_v: 0, sig_no: 42, data: { traceId: 'U' } }),
    2,
    'NOTE',
  );
  await signInstance.signLogUpload({ ...signal, trace_id: undefined }, 2, 'NOTE');
  const records = await waitForRecords(4);
  expect(records.map(({ uid, ro, trd }) => [uid, ro, trd])).toEqual([
    ['1001', '2', 'T'],
    ['1001', '11', 'T'],
    ['2002', '2', 'U'],
    ['2002', '7', 'U'],
  ]);
  expect(records[0]).toMatchObject({
    cd: '0',
    ld: '9',
    si: '3',
    mg: '42',
    no: '9',
    xt: '3',
    crcl: 1,
    smt: '4',
  });
});

test('a tracking value is sent as text, and a record as JSON', async () => {
  tracingInstance.log('launchtime', 1.5);
  tracingInstance.log('detail', { a: 1 });
  const records = await waitForRecords(2);
  expect(records).toMatchObject([{ launchtime: '1.5', uid: '1001', lessonid: '0' }, { detail: '{"a":1}' }]);
});

test('a health report prefers the figures of the page to its own, and is not sent without a student', async () => {
  await healthInstance.healthLog(['{"uid": 7, "cpu": 99}']);
  await healthInstance.healthLog({ uid: 0 });
  await healthInstance.healthLog('no JSON');
  studentAppConfig._setUid(8);
  await healthInstance.healthLog({});
  const records = await waitForRecords(2);
  expect(records[0]).toMatchObject({ uid: 7, cpu: 99, memorySystemTotal: 16384, memoryAppUsed: 512 });
  expect(records[1]).toMatchObject({ uid: 8, cpu: 12.5, phoneResolution: '0 * 0', appVersion: '0' });
});

test('a lesson counts as a first visit only once, also with a history in the old format', async () => {
  localData.set('CLASSROOM_VISIT_HISTORY', { '1_2': { visited: true }, '1_3': { visited: false } });
  const logPoint = vi.spyOn(apmTool, '_log2APMV2').mockImplementation(() => {});
  const tracking = new GoClassTrackingService();
  tracking.endTracking();
  for (const lessonId of ['2', '3', '3', '0', '']) {
    tracking.startTracking({ courseId: '1', lessonId, roomType: 121 });
    tracking.endTracking();
  }
  expect(logPoint.mock.calls.map(([point]) => point.isFirstVisit)).toEqual([0, 1, 0, 1, 0]);
  expect(localData.get('CLASSROOM_VISIT_HISTORY')).toEqual(['1_2', '1_3', 'unknown_classroom']);
  logPoint.mockRestore();
});

test('a second sign-in does not count the calls of the day twice', () => {
  const readStoredPoint = vi
    .spyOn(apmTool, '_getDayTrackPoint')
    .mockReturnValue({ point: 'x', actionMap: '{"v1_Login":3}' });
  const storePoint = vi.spyOn(apmTool, '_logDayTrackPoint').mockImplementation(() => {});
  const report = new ActionReport(() => true);
  report.mark('v1', 'Login');
  report.init();
  report.init();
  report.store();
  expect(storePoint.mock.lastCall?.[0].actionMap).toBe('{"v1_Login":4}');
  readStoredPoint.mockRestore();
  storePoint.mockRestore();
});

test('signal dispatches are counted by outcome and by source type, and from zero again after a stop', () => {
  const logPoint = vi.spyOn(apmTool, '_log2APMV2').mockImplementation(() => {});
  const counters = countDispatchLog();
  const conf = { sourceType: 120 };
  counters.afterDispatch({ consumeResult: true, signalType: 1, conf }, { retryCount: 2 });
  counters.afterDispatch({ consumeResult: true, signalType: 1, conf }, {});
  counters.afterDispatch({ consumeResult: false, signalType: 4 }, {});
  counters.stop();
  counters.stop();
  expect(logPoint.mock.calls.map(([point]) => point)).toEqual([
    { point: 'container_error', retryCount: 2, consumeResult: 1, task: 'Update', sourceType: 120 },
    { point: 'container_dispatch', successCount: 1, failedCount: 1, retryCount: 1, allCount: 3 },
    { point: 'container_dispatch_s', result: '{"120_1_retry":2,"120_1_succ":2,"120_1_fail":0}' },
    { point: 'container_dispatch_s', result: '{}' },
  ]);
  logPoint.mockRestore();
});
