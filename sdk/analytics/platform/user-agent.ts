/** What the user agent tells of device, system, browser and network, in the words of the service's statistics. */

const FAMILIES: readonly [family: string, token: RegExp][] = [
  ['android', /Android|Adr/],
  ['ipad', /iPad/],
  ['iphone', /iPhone/],
  ['windows', /Windows/],
  ['mac', /Mac/],
];

export const readDeviceFamily = (userAgent: string): string =>
  FAMILIES.find(([, token]) => token.test(userAgent))?.[0] ?? 'others';

export function readSystemVersion(userAgent: string): string {
  const readVersion = (token: RegExp) => token.exec(userAgent)?.[1]?.replace(/_/g, '.') ?? 'unknown';
  if (/\bMac/.test(userAgent)) {
    if (userAgent.includes('iPhone')) return readVersion(/iPhone OS ([\d_.]+)/);
    if (userAgent.includes('iPad')) return readVersion(/iPad.*?OS ([\d_.]+)/);
    return readVersion(/Mac OS X ([\d_.]+)/);
  }
  if (userAgent.includes('Android')) return readVersion(/Android ([\d.]+)/);
  if (userAgent.includes('Windows')) {
    return `${readVersion(/Windows NT (\d+)/)}_${/win64|x64|wow64/i.test(userAgent) ? 64 : 32}bit`;
  }
  return 'other';
}

/** The first match counts, because user agents also name other browsers that they are compatible with. */
const KERNELS: readonly [name: string, version: RegExp, unless?: RegExp][] = [
  ['edge', /Edge\/(\d+)/],
  ['ie', /(?:MSIE |rv:)(\d+)/, /Firefox/],
  ['chrome', /(?:Chrome|CriOS)\/(\d+)/],
  ['safari', /Safari\/(\d+)/, /chrome/i],
  ['firefox', /Firefox\/(\d+)/],
];

export function readBrowserKernel(userAgent: string): string {
  for (const [name, version, unless] of KERNELS) {
    const match = version.exec(userAgent);
    if (match && !unless?.test(userAgent)) return `${name}_${match[1]}`;
  }
  return 'other';
}

const NETWORKS: Readonly<Record<string, string>> = {
  wifi: 'wifi',
  '5g': '5g',
  '4g': '4g',
  '3g': '3g',
  '3gnet': '3g',
  '2g': '2g',
};

export function readNetworkType(userAgent: string): string {
  const value = /NetType\/(\w+)/.exec(userAgent)?.[1] ?? '';
  return NETWORKS[value.toLowerCase()] ?? 'others';
}
