import { execFileSync } from 'node:child_process';
import { release, type } from 'node:os';
import { RUNTIME_CONFIG_PATH } from '../../config';
import { application } from '../../shell';

export interface SystemFlags {
  isMac: boolean;
  isWindows: boolean;
  isXP: boolean;
  isVista: boolean;
  isWin7: boolean;
  isWin8: boolean;
  /** Windows 11 too. */
  isWin10: boolean;
  isWin11: boolean;
}

/** `osType` and `osRelease` as the operating system names itself: "Darwin", "10.0.22631". */
export function createSystemFlags(osType: string, osRelease: string, platform: string): SystemFlags {
  const isWindows = platform === 'win32';
  const isRelease = (...starts: string[]) => isWindows && starts.some(start => osRelease.startsWith(start));
  return {
    isMac: osType === 'Darwin',
    isWindows,
    isXP: isRelease('5.'),
    isVista: isRelease('6.0'),
    isWin7: isRelease('6.1'),
    isWin8: isRelease('6.2', '6.3'),
    isWin10: isRelease('10'),
    isWin11: isRelease('10.0.2'),
  };
}

const currentSystem = createSystemFlags(type(), release(), process.platform);
export const { isMac, isWindows, isXP, isVista, isWin7, isWin8, isWin10, isWin11 } = currentSystem;

/** A run from a checkout. */
export const isDev = !application.isPackaged;

/** Path of the configuration file that this run has read, for callers that write a new one. */
export const getConfigPath = (): string => RUNTIME_CONFIG_PATH;

/** "win11", "win10", "Mac14.2.1" ... */
export function getOSVersion(system = currentSystem, osRelease = release()): string {
  if (system.isMac) return `Mac${macVersion()}`;
  if (!system.isWindows) return 'unknown';
  const names = [
    [system.isWin11, 'win11'],
    [system.isWin10, 'win10'],
    [system.isWin7, 'win7'],
    [system.isXP, 'winXP'],
    [system.isWin8, 'win8'],
    [system.isVista, 'winVista'],
  ] as const;
  return names.find(([applies]) => applies)?.[1] ?? `win${osRelease}`;
}

/** The architecture of Windows itself, also when the client is a 32-bit program on 64-bit Windows. */
export function getWindowsArch(environment = process.env, arch: string = process.arch): 'x64' | 'ia32' {
  const is64 =
    environment.PROCESSOR_ARCHITEW6432 === 'AMD64' ||
    arch === 'x64' ||
    environment.PROCESSOR_ARCHITECTURE === 'AMD64';
  return is64 ? 'x64' : 'ia32';
}

export const getSystemArch = (): string => (isWindows ? getWindowsArch() : process.arch);

let knownMacVersion = '';

/** Asks the system once, and keeps the answer. */
export function macVersion(): string {
  if (knownMacVersion) return knownMacVersion;
  try {
    knownMacVersion = execFileSync('sw_vers', ['-productVersion'], { encoding: 'utf8' }).replace(
      /[\r\n]/g,
      '',
    );
  } catch (error) {
    console.log('[获取mac版本号失败]]', error);
  }
  return knownMacVersion;
}

export const macSystemVersion = () => macVersion().split('.')[0]!;
