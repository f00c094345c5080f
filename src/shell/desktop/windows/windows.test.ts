import { expect, test } from 'vitest';
import { ProcessMetrics } from '../../application/metrics';
import { setDefaultDevice } from '../default-device';
import { followPowerEvents, isScreenLocked } from './native';
import { WindowsPower } from './power';

test.runIf(process.platform === 'win32')('Windows answers the calls of its functions', async () => {
  followPowerEvents(() => {});
  expect(isScreenLocked()).toBe(false);
  expect(await new WindowsPower().getIdleSeconds()).toBeGreaterThanOrEqual(0);
  const [ownMetric] = await new ProcessMetrics().read(null);
  expect(ownMetric!.peakWorkingSetKB).toBeGreaterThanOrEqual(ownMetric!.workingSetKB);
  expect(ownMetric!.privateMemoryKB).toBeGreaterThan(1000);
  await expect(setDefaultDevice('audiooutput', 'none')).rejects.toThrow('none');
});
