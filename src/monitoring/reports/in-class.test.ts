import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { UbsLog } from '../../base/log/logger';
import { grayControl } from '../../settings/gray-control';
import { application } from '../../shell';
import type { Page, ProcessMetric } from '../../shell/types';
import { apmTool } from '../senders/apm';
import { BehaviorLog, type RoomWindowRecord } from './behavior-log';
import { performanceInstance } from './performance';
import { ContainerService } from './view-performance';

vi.unmock('../../shell');
vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));

const metricOf = (pid: number): ProcessMetric => ({
  pid,
  type: 'renderer',
  cpu: 12.345,
  workingSetKB: 2048,
  peakWorkingSetKB: 4096,
  privateMemoryKB: 1024,
});
let processes: ProcessMetric[];

beforeEach(() => {
  vi.useFakeTimers();
  processes = [metricOf(7), metricOf(8)];
  vi.spyOn(application, 'metrics').mockImplementation(async () => processes);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('views of the configured source types report their load time and the figures of their process', async () => {
  const strategy = { hit: true, list: [{ soucetype: 120, interval: 5000 }] };
  vi.spyOn(grayControl, 'queryVantorConfig').mockImplementation(() => strategy);
  const logPoint = vi.spyOn(apmTool, '_log2APM').mockImplementation(() => {});
  const service = new ContainerService();
  service.bvPrefReport(7, '120', 300);
  service.bvPrefReport(8, '120', 0);
  service.bvPrefReport(9, 'another', 300);
  processes = [metricOf(7)];
  await vi.advanceTimersByTimeAsync(5000);
  strategy.hit = false;
  service.bvPrefReport(10, '120', 300);
  expect(logPoint.mock.calls.map(([point]) => point)).toEqual([
    { pro_bv_soucetype: '120', pro_bv_loadtime: 300 },
    {
      pro_bv_pid: 7,
      pro_bv_protyep: 'renderer',
      pro_bv_cpu: 12.35,
      pro_bv_promemory: 2,
      pro_bv_peakmemory: 4,
    },
  ]);
  expect(service.getSourceTypeByPid(10)).toBe('120');
});

test("a room's processes are noted every minute, until another room takes its place or it closes", async () => {
  const logLine = vi.spyOn(UbsLog, 'info').mockImplementation(() => {});
  const pageWithPid = (pid: number) => ({ page: { getOSProcessId: async () => pid } as Page });
  const roomWithPid = (pid: number, views = {}): RoomWindowRecord => ({
    currentWindow: pageWithPid(pid),
    browserViews: views,
  });
  const log = new BehaviorLog();
  log.openListenTask(roomWithPid(1));
  log.openListenTask(roomWithPid(7, { 课件: { bv: pageWithPid(8) }, unknown: { bv: pageWithPid(0) } }));
  await vi.advanceTimersByTimeAsync(120_000);
  log.closeListenTask();
  await vi.advanceTimersByTimeAsync(120_000);
  const [windowLine, viewLine] = ['BW, Name: roomBW', 'BV, Name: 课件'].map(
    source => `课中进程监听 - Type: ${source}, CPU:  12.35%, Memory: 2.00MB`,
  );
  expect(logLine.mock.calls.flat()).toEqual([windowLine, viewLine, windowLine, viewLine]);
});

test('all steps and errors of the player are logged, but only readiness and errors are sent as metrics', () => {
  const logLine = vi.spyOn(UbsLog, 'info').mockImplementation(() => {});
  const reportMetric = vi.spyOn(performanceInstance, 'metricsReport').mockImplementation(() => {});
  const log = new BehaviorLog();
  log.nodePlayerUbs({ target: '2' });
  log.nodePlayerUbs({ target: 3 });
  log.nodePlayerUbs({ target: 99 });
  log.nodePlayerError({ catch: 1, extcode: 'no device' });
  expect(reportMetric.mock.calls.flat()).toEqual([{ hi: 7 }, { hi: -7 }]);
  expect(logLine.mock.calls.flat()).toEqual([
    '<播放器-初始化成功>, 信息如下: , ',
    '<播放器-开始渲染>, 信息如下: , ',
    '<>, 信息如下: , ',
    '<播放器-初始化失败>, 信息如下: no device, ',
  ]);
});
