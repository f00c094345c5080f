import { expect, test } from 'vitest';
import { readBrowserKernel, readDeviceFamily, readNetworkType, readSystemVersion } from './user-agent';

const SAFARI = 'AppleWebKit/537.36 (KHTML, like Gecko)';

test.each([
  [
    `Mozilla/5.0 (Windows NT 6.1; WOW64) V_elmora_vc/273 ${SAFARI} Chrome/120.0 Safari/537.36`,
    ['windows', '6_64bit', 'chrome_120', 'others'],
  ],
  [
    `Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) ${SAFARI} Version/17.1 Safari/605.1`,
    ['mac', '10.15.7', 'safari_605', 'others'],
  ],
  [
    'Mozilla/5.0 (iPhone; CPU iPhone OS 16_2 like Mac OS X) CriOS/99.1 Safari/604.1 NetType/WIFI',
    ['iphone', '16.2', 'chrome_99', 'wifi'],
  ],
  ['Mozilla/5.0 (iPad; CPU OS 15_0 like Mac OS X) NetType/3gnet', ['ipad', '15.0', 'other', '3g']],
  [
    `Mozilla/5.0 (Linux; Android 12; Pixel) ${SAFARI} Chrome/99.0 Edge/18.1 NetType/5G`,
    ['android', '12', 'edge_18', '5g'],
  ],
  ['Mozilla/5.0 (Windows NT 10.0; rv:109.0) Firefox/115.0', ['windows', '10_32bit', 'firefox_115', 'others']],
  [
    'Mozilla/5.0 (Windows NT 6.1; Trident/7.0; rv:11.0) like Gecko',
    ['windows', '6_32bit', 'ie_11', 'others'],
  ],
  ['', ['others', 'other', 'other', 'others']],
])('system, browser and network are read from "%s"', (userAgent, facts) => {
  const readers = [readDeviceFamily, readSystemVersion, readBrowserKernel, readNetworkType];
  expect(readers.map(readFact => readFact(userAgent))).toEqual(facts);
});
