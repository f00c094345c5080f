import { inBackground } from '../src/base/log/background';
import { PPAPILog } from '../src/base/log/logger';
import { runtimeConfig } from '../src/config';
import { lessonStorageOf } from '../src/network/rights/lesson-files';
import {
  getServiceDomains,
  getTrustedOrigins,
  isFetchedPage,
  isOwnPage,
} from '../src/network/rights/service-pages';
import { application, network, windows } from '../src/shell';

/** The user agent of pages that have none of their own. */
const DEFAULT_USER_AGENT =
  'Mozilla/5.0 (Windows NT 6.1; WOW64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/80.0.2623.110 Safari/537.36 ' +
  'V_elmora_vc/273 V_elmora_vcname/6.7.0';

/**
 * Classroom pages reach across origins and into local files, and play without being clicked first. The shell doesn't pass
 * on "no-sandbox" (except for root) and "disable-site-isolation-trials".
 */
const SWITCHES: readonly [name: string, value?: string][] = [
  ['no-sandbox'],
  ['allow-file-access'],
  ['disable-features', 'BlockInsecurePrivateNetworkRequests'],
  ['disable-site-isolation-trials'],
  ['disable-web-security'],
  ['user-agent', DEFAULT_USER_AGENT],
  ['autoplay-policy', 'no-user-gesture-required'],
  // The browser asks no questions about camera and microphone; strangers' pages get neither.
  ['use-fake-ui-for-media-stream'],
  // Films and courseware are drawn by the graphics card; where there is none, the processor takes its place.
  ['enable-unsafe-swiftshader'],
  // Writes the storage of pages to the disk within a second, so that the student's place in a film survives a killed
  // browser.
  ['enable-aggressive-domstorage-flushing'],
  ['js-flags', '--expose_gc --max-semi-space-size=16'],
];

export function setupCommandLine(): void {
  PPAPILog.debug('setupCommandLine');
  network.setOwnPages({
    includes: isOwnPage,
    isCourseware: isFetchedPage,
    domains: getServiceDomains,
    storageOf: lessonStorageOf,
  });
  windows.obeyPolicies = Boolean(runtimeConfig.pagePolicies);
  for (const [name, value] of [...SWITCHES, ...createIsolationSwitches(), ...injectAgentConfig()])
    application.appendSwitch(name, value);
}

/**
 * Gives trusted origins processes of their own. Without web security, pages that share a process can reach into each
 * other, and so could use each other's rights.
 */
function createIsolationSwitches(): [name: string, value: string][] {
  return [['isolate-origins', getTrustedOrigins().join(',')]];
}

/**
 * Sends the requests of pages, of the main process and of its helper processes through the test proxy. Without it no proxy
 * is used at all.
 */
function injectAgentConfig(): [name: string, value?: string][] {
  const address = testProxyAddress(runtimeConfig);
  // Also set without a proxy: a client that was restarted to turn it off has inherited the address.
  process.env.VELMORA_TEST_PROXY = address ?? '';
  if (!address) return [['no-proxy-server']];
  // Its library is loaded in test runs only.
  inBackground(
    'test proxy',
    import('./test-proxy').then(proxy => proxy.proxyMainProcess(address)),
  );
  return [
    ['proxy-server', address],
    ['proxy-bypass-list', '<-loopback>'],
  ];
}

export function testProxyAddress(
  config: Pick<typeof runtimeConfig, 'envType' | 'openProxy' | 'proxyPort'>,
): string | undefined {
  if (config.envType !== 'Test' || !config.openProxy) return undefined;
  return `http://127.0.0.1:${config.proxyPort || 8888}`;
}
