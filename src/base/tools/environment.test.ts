import { expect, test } from 'vitest';
import { createSystemFlags, getOSVersion, getWindowsArch } from './environment';

test.each([
  ['10.0.22631', ['isWin10', 'isWin11'], 'win11'],
  ['10.0.19045', ['isWin10'], 'win10'],
  ['6.3.9600', ['isWin8'], 'win8'],
  ['6.1.7601', ['isWin7'], 'win7'],
  ['6.0.6002', ['isVista'], 'winVista'],
  ['5.1.2600', ['isXP'], 'winXP'],
  ['4.10', [], 'win4.10'],
])('Windows %s is %j and named "%s"', (release, flags, name) => {
  const { isWindows, isMac, ...versions } = createSystemFlags('Windows_NT', release, 'win32');
  expect([isWindows, isMac]).toEqual([true, false]);
  expect(Object.entries(versions).flatMap(([flag, on]) => (on ? [flag] : []))).toEqual(flags);
  expect(getOSVersion({ isWindows, isMac, ...versions }, release)).toBe(name);
});

test('other systems have no Windows version, whatever their release', () => {
  const linux = createSystemFlags('Linux', '6.1.0', 'linux');
  expect(Object.values(linux)).not.toContain(true);
  expect(getOSVersion(linux)).toBe('unknown');
});

test.each([
  [{ PROCESSOR_ARCHITEW6432: 'AMD64', PROCESSOR_ARCHITECTURE: 'x86' }, 'ia32', 'x64'],
  [{ PROCESSOR_ARCHITECTURE: 'AMD64' }, 'ia32', 'x64'],
  [{}, 'x64', 'x64'],
  [{ PROCESSOR_ARCHITECTURE: 'x86' }, 'ia32', 'ia32'],
])('with the environment %j and a client built for %s, Windows is %s', (environment, arch, expected) => {
  expect(getWindowsArch(environment, arch)).toBe(expected);
});
