import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localData } from '../../../test/support/reporting';
import { APM } from '../../base/log/logger';
import { APMTool } from './apm';
import { ApmService, createPost } from './apm-service';
import { MarkPointService } from './mark-points';

vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));

const postedBatches: { setting: Record<string, unknown>; points: { common: unknown; data: unknown }[] }[] =
  [];
let answerBatch: () => Promise<boolean>;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 12) });
  postedBatches.length = 0;
  answerBatch = async () => true;
  localData.del('DAY_TRACK_STATS_DATA');
});
afterEach(() => vi.useRealTimers());

function start() {
  const service = new ApmService(async body => {
    postedBatches.push(JSON.parse(body));
    return answerBatch();
  });
  const marks = new MarkPointService();
  return { service, marks, apm: new APMTool(service, marks) };
}
const points = () => postedBatches.flatMap(batch => batch.points.map(point => point.data));

test('a V2 point contains the common data, with its own name as a prefix', async () => {
  const { apm, service } = start();
  await apm._bootstrap();
  apm._syncCommonArgs({ lessonid: 7 }, { roomType: 121, duration: 1 });
  apm._log2APMV2({ point: 'GCV2', duration: 5400 });
  apm._updatePointCommonData({ roomType: '' });
  apm._log2APMV2({ point: 'GCV2' });
  apm._updatePointCommonData({});
  apm._log2APMV2({ point: 'GCV2' });
  await service.flush();
  expect(points()).toEqual([
    { point: 'GCV2', GCV2_roomType: 121, GCV2_duration: 5400 },
    { point: 'GCV2', GCV2_roomType: '', GCV2_duration: 1 },
    { point: 'GCV2' },
  ]);
});

test('points are kept until the service accepts them, with the student for whom they were made', async () => {
  const { apm, service } = start();
  apm._updateCommonArgs({ uid: 'first' });
  apm._log2APM({ early: 1 });
  await service.flush();
  expect(postedBatches).toEqual([]);

  await apm._bootstrap();
  for (const fail of [async () => false, () => Promise.reject(new Error('time limit'))]) {
    answerBatch = fail;
    await service.flush();
  }
  apm._updateCommonArgs({ uid: 'second' });
  apm._log2APM({ late: 1 });
  answerBatch = async () => true;
  postedBatches.length = 0;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(postedBatches[0]?.points).toMatchObject([
    { common: { uid: 'first' }, data: { early: 1 } },
    { common: { uid: 'second' }, data: { late: 1 } },
  ]);
});

test('a point names the page that a student has opened without the secrets in its address', async () => {
  const { apm, service } = start();
  await apm._bootstrap();
  apm._log2APM({ session: 'kept', url: 'https://pay.example/?token=t0p&id=1' });
  await service.flush();
  expect(points()).toEqual([{ session: 'kept', url: 'https://pay.example/?token=***&id=1' }]);
});

test.each([
  [200, true, 0],
  [413, true, 1],
  [500, false, 1],
])('a response with the status %d ends a batch: %s, and logs %d lines', async (status, isDone, lineCount) => {
  const logError = vi.spyOn(APM, 'error');
  vi.stubGlobal('fetch', async () => new Response('', { status }));
  const post = createPost('https://apm.example');
  expect([await post('{}', 1000), await post('{}', 1000)]).toEqual([isDone, isDone]);
  expect(logError).toHaveBeenCalledTimes(lineCount);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('day points are merged, and sent by the first start on another date, even an earlier one', async () => {
  const { apm } = start();
  apm._logDayTrackPoint({ point: 'calls', a: 1, b: 1 });
  apm._logDayTrackPoint({ point: 'calls', b: 2 });
  expect(apm._getDayTrackPoint('calls')).toEqual({ point: 'calls', a: 1, b: 2 });

  vi.setSystemTime(new Date(2026, 1, 28));
  const nextStart = start();
  nextStart.apm._logDayTrackPoint({ point: 'calls', today: 1 });
  await nextStart.apm._bootstrap();
  await nextStart.service.flush();
  expect(points()).toEqual([{ point: 'calls', calls_a: 1, calls_b: 2 }]);
  expect(localData.get('DAY_TRACK_STATS_DATA')).toEqual({
    '20260228': { calls: { point: 'calls', today: 1 } },
  });
});

test('mark points of pages are sent as APM points, even if another processor throws', async () => {
  const { apm, marks, service } = start();
  marks.handleMarkPoint('electronAPM', { point: 'too early' });
  await apm._bootstrap();
  marks.registry('LCS', () => {
    throw new Error('broken');
  });
  marks.handleMarkPoint('LCS', {});
  marks.handleMarkPoint('electronAPM', { point: 'video', data: { ms: 5 } });
  marks.handleMarkPoint('electronAPMV2', { point: 'video', data: { ms: 5 } });
  await service.flush();
  expect(points()).toEqual([
    { point: 'video', ms: 5 },
    { point: 'video', video_ms: 5 },
  ]);
});
