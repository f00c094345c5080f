/** What Node and the shell know of this computer at once, or nearly so. */
import { statfs } from 'node:fs/promises';
import { cpus, freemem, homedir, hostname, release, totalmem, version } from 'node:os';
import { parse } from 'node:path';
import { isMac, isWindows, macVersion } from '../../base/tools/environment';
import { desktop } from '../../shell';
import { readNetworkInterfaces } from '../../shell/tools/network-interfaces';
import { resultOrFallback } from './slow-facts';

export function readProcessor() {
  const processors = cpus();
  return { name: processors[0]?.model.trim() || 'unknown', threadCount: processors.length };
}

export const readMemoryBytes = () => ({ total: totalmem(), free: freemem() });

/** The address that other computers see, and its interface; nothing without a network. */
export function findLocalInterface(): { ip: string; name: string; mac: string } | undefined {
  for (const [name, addresses] of Object.entries(readNetworkInterfaces() ?? {})) {
    const externalAddress = addresses?.find(address => !address.internal && address.family === 'IPv4');
    if (externalAddress) return { ip: externalAddress.address, name, mac: externalAddress.mac };
  }
  return undefined;
}

/** Throws without a network. */
export function getLocalIp(): string {
  const localInterface = findLocalInterface();
  if (!localInterface) throw new Error('this computer has no address');
  return localInterface.ip;
}

/** The disk that holds the user's files, with its size and free space in bytes. */
export async function readHomeDisk() {
  const { root } = parse(homedir());
  const { blocks, bavail, bsize } = await statfs(root);
  return { diskName: root, diskTotal: blocks * bsize, diskAvailable: bavail * bsize };
}

const DISPLAY_LIMIT_MS = 10_000;

/** Size and work area of the primary display, as both collectors name them. */
export async function readScreenFacts(): Promise<Record<string, number>> {
  const display = await resultOrFallback(desktop.getPrimaryDisplay(), DISPLAY_LIMIT_MS, undefined);
  if (!display) return {};
  const { size, workArea } = display;
  return {
    ResolutionX: size.width,
    ResolutionY: size.height,
    ResolutionWidth: workArea.width,
    ResolutionHeight: workArea.height,
  };
}

const SYSTEMS = {
  windows: { os: 'windows', family: 'windows' },
  mac: { os: 'macOS', family: 'unix' },
  other: { os: 'linux', family: 'unix' },
};

export function readOperatingSystem() {
  const { os, family } = SYSTEMS[isWindows ? 'windows' : isMac ? 'mac' : 'other'];
  return {
    os,
    family,
    version: isMac ? macVersion() : release(),
    kernelVersion: isWindows ? (release().split('.')[2] ?? '') : release(),
    fullVersion: version(),
    hostName: hostname(),
  };
}

/** Measures which share of all processors is in use, from 0 to 1, over the given time. */
export async function measureCpuShare(intervalMs = 1000): Promise<number> {
  const before = readCpuTimes();
  await new Promise(resolve => setTimeout(resolve, intervalMs));
  const after = readCpuTimes();
  const total = after.total - before.total;
  return total > 0 ? 1 - (after.idle - before.idle) / total : 0;
}

function readCpuTimes(): { idle: number; total: number } {
  let idle = 0;
  let total = 0;
  for (const { times } of cpus()) {
    idle += times.idle;
    total += times.user + times.nice + times.sys + times.idle + times.irq;
  }
  return { idle, total };
}
