import { expect, test } from 'vitest';
import { ProcessMetrics } from '../../application/metrics';
import { WindowsPower } from './power';

test.runIf(process.platform === 'win32')('Windows answers the calls of its functions', async () => {
  const power = new WindowsPower();
  power.on('suspend', () => {});
  expect(await power.idleSeconds()).toBeGreaterThanOrEqual(0);
  const [own] = await new ProcessMetrics().read(null);
  expect(own!.peakWorkingSet).toBeGreaterThanOrEqual(own!.workingSet);
  expect(own!.privateBytes).toBeGreaterThan(1000);
});
