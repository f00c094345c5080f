import { expect, test } from 'vitest';
import { testProxyAddress } from './engine-switches';

test.each([
  [{ envType: 'Test', openProxy: 1 }, 'http://127.0.0.1:8888'],
  [{ envType: 'Test', openProxy: 1, proxyPort: 9000 }, 'http://127.0.0.1:9000'],
  [{ envType: 'Test', openProxy: 0 }, undefined],
  [{ envType: 'Release', openProxy: 1 }, undefined],
] as const)('the test proxy of %j is %s', (config, address) => {
  expect(testProxyAddress(config)).toBe(address);
});
