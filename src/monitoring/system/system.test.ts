import { beforeEach, expect, test, vi } from 'vitest';
import { localData } from '../../../test/support/reporting';
import { appState, STATE } from '../../base/store/state-hub';
import { runtimeConfig } from '../../config';
import type { APMPointData } from '../senders/apm';
import { toSystemName } from '../senders/tracking';
import { describeRatings, evaluateDeviceRules, PERFORMANCE_RULE_SCHEMA } from './device-rating';
import { findHardwareAddress, SYSInfo } from './library-collector';
import { SystemInfoService } from './native-collector';
import { slowFacts } from './slow-facts';
import { findMissingSystemPaths } from './system-records';

vi.mock('../../base/store/local-data', () => import('../../../test/support/reporting'));
vi.mock('../../base/http/net-request', () => import('../../../test/support/reporting'));
vi.mock('./machine', async original => ({
  ...(await original<object>()),
  readScreenFacts: async () => ({ ResolutionX: 1920, ResolutionY: 1080, ResolutionHeight: 1040 }),
}));
vi.mock('../senders/apm', () => ({ apmTool: { _log2APMV2: (point: APMPointData) => points.push(point) } }));

const points: APMPointData[] = [];
const device = { manufacturer: 'Maker', model: 'Book', uuid: 'u', serial: 's', sku: 'k' };

beforeEach(() => {
  points.length = 0;
  appState.reset();
  for (const key of ['SYSTEM_INFO', 'SYSTEM_INFO_COLLECTED', 'IS_SYS_INFO', 'appInfo']) localData.del(key);
  slowFacts.device = async () => device as never;
  slowFacts.graphics = async () => [{ model: 'Card', vram: 512 }] as never;
  slowFacts.processor = async () => ({ physicalCores: 4 }) as never;
  slowFacts.disks = async () => [{ type: 'SSD' }] as never;
});

const publishedInfo = () => appState.getState(STATE.APP.QEL_SYS_INFO) ?? {};

test.each([
  ['library', 'node', () => new SYSInfo().init()],
  ['native', 'rust', () => new SystemInfoService()._bootstrap()],
])('the %s collector reads the device once for each version of the client', async (_name, type, collect) => {
  const cachedFlags = () =>
    points.filter(({ point }) => point === 'system_info_metrics').map(({ cached }) => cached);
  await collect();
  await vi.waitFor(() =>
    expect(publishedInfo()).toMatchObject({ deviceInfo: device, uuid: 'u', deviceModle: 'Book' }),
  );
  expect(publishedInfo()).toMatchObject({
    ResolutionX: 1920,
    ResolutionHeight: 1040,
    appName: runtimeConfig.appName,
  });
  expect(Number((publishedInfo().SystemInfo as Record<string, unknown>)['CPU Num'])).toBeGreaterThan(0);
  expect(localData.get('appInfo')).toMatchObject({
    name: 'qelInfo',
    versionCode: runtimeConfig.appVersionCode,
    uid: '0',
    ram: expect.any(Number),
  });
  expect(cachedFlags()).toContain(0);

  points.length = 0;
  slowFacts.device = async () => {
    throw new Error('asked again');
  };
  // The configuration had another id when the facts were stored.
  for (const key of ['SYSTEM_INFO', 'IS_SYS_INFO']) localData.set(`${key}.appId`, 'earlier');
  await collect();
  expect(publishedInfo()).toMatchObject({ deviceInfo: device, ResolutionX: 1920 });
  expect(localData.get('appInfo.appId')).toBe(runtimeConfig.appId);
  expect(points).toContainEqual(expect.objectContaining({ point: 'system_info_metrics', type, cached: 1 }));

  const { appVersion } = runtimeConfig;
  runtimeConfig.appVersion = 'newer';
  slowFacts.device = async () => 'timeout' as never;
  await collect();
  expect(cachedFlags()).toContain(0);
  await vi.waitFor(() => expect(publishedInfo().deviceInfo).toBe('timeout'));
  runtimeConfig.appVersion = appVersion;
});

test.each([
  ['win10', 17_179.87, 8, '推荐设备,'],
  ['win7', 4294.97, 2, '不推荐设备,'],
  ['win10', 3221.23, 2, '不推荐设备,低端设备'],
  ['win10', 8589.93, 8, '推荐设备,'],
  ['winXP', 8589.93, 1, '推荐设备,'],
  ['win10', 0.001024, 4, '不推荐设备,'],
])('a computer with %s, %d million bytes and %d threads is rated "%s"', (os, memoryMB, threads, text) => {
  expect(
    describeRatings(evaluateDeviceRules(PERFORMANCE_RULE_SCHEMA, { os, memory: memoryMB, threads })),
  ).toBe(text);
});

test('system model, hardware address and missing system paths are read correctly', () => {
  expect(toSystemName('Windows_NT', '10.0.22000')).toBe('Windows10');
  expect(toSystemName('Windows_NT', '6.1.7601')).toBe('Windows6');
  const noMac = [{ mac: '00:00:00:00:00:00' }];
  expect(findHardwareAddress({ lo: noMac, a: [{ mac: '0a:01' }], b: [{ mac: '0b:02' }], c: noMac })).toBe(
    '0b-02',
  );
  expect(findHardwareAddress({ lo: noMac })).toBe('默认地址');
  expect(findMissingSystemPaths('C:\\Windows;C:\\Windows\\system32')).toEqual([
    'C:\\Windows\\System32\\Wbem',
  ]);
});
