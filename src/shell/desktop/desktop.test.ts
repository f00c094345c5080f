import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findDeviceByLabel } from './default-device';
import { zenityArguments } from './dialogs';
import { readLoginLine } from './power';
import { decodeOutput } from './programs';
import { FileRegistry } from './registry';
import { isPressed, type KeyPress } from './shortcuts';
import { readMuted, readPercent } from './volume';

const createKeyPress = (modifiers: string, key: string, code: string): KeyPress => ({
  key,
  code,
  control: modifiers.includes('c'),
  command: modifiers.includes('m'),
  alt: modifiers.includes('a'),
  shift: modifiers.includes('s'),
});

test.each([
  ['CommandOrControl+Shift+Z', createKeyPress('cs', 'Z', 'KeyZ'), 'win32', true],
  ['CommandOrControl+Shift+Z', createKeyPress('ms', 'z', 'KeyZ'), 'darwin', true],
  ['CommandOrControl+Shift+Z', createKeyPress('cs', 'Z', 'KeyZ'), 'darwin', false],
  ['CommandOrControl+Shift+Z', createKeyPress('c', 'z', 'KeyZ'), 'win32', false],
  ['CommandOrControl+Shift+Z', createKeyPress('csa', 'Z', 'KeyZ'), 'win32', false],
  ['Ctrl+Shift+1', createKeyPress('cs', '!', 'Digit1'), 'linux', true],
  ['Ctrl+K', createKeyPress('c', 'Process', 'KeyK'), 'win32', true],
  ['F12', createKeyPress('', 'F12', 'F12'), 'linux', true],
] as const)('%s is pressed by %o on %s: %s', (accelerator, keyPress, platform, isMatch) => {
  expect(isPressed(accelerator, keyPress, platform)).toBe(isMatch);
});

test('volume, mute, sleep and lock states are read from the output of system tools', () => {
  const pulseOutput = 'Volume: front-left: 32768 /  50% / -18.06 dB,   front-right: 32768 /  50% / -18.06 dB';
  expect([pulseOutput, 'Mono: Playback 40 [63%] [-23.00dB] [on]', '37\n'].map(readPercent)).toEqual([
    50, 63, 37,
  ]);
  expect(['Mute: yes', 'Mono: 40 [63%] [off]', 'True\r\n'].map(readMuted)).toEqual([true, true, true]);
  expect(['Mute: no', 'Mono: 40 [63%] [on]', 'False\r\n'].map(readMuted)).toEqual([false, false, false]);
  const sleepLine = '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep';
  expect([`${sleepLine} (true,)`, `${sleepLine} (false,)`].map(readLoginLine)).toEqual(['suspend', 'resume']);
  const lockLine = "PropertiesChanged ('org.freedesktop.login1.Session', {'LockedHint': <true>}, @as [])";
  expect([lockLine, lockLine.replace('true', 'false'), 'other'].map(readLoginLine)).toEqual([
    'lock-screen',
    'unlock-screen',
    undefined,
  ]);
  expect(decodeOutput(Uint8Array.from([0xc6, 0xbd, 0xbe, 0xf9, 0x3d]))).toBe('平均=');
});

test('the file that replaces the registry loses no write and survives damage', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-registry-'));
  const path = join(folder, 'registry.json');
  const registry = new FileRegistry(() => path);
  const key = 'HKCU\\Software\\velmora';
  expect(await registry.read(key, 'a')).toBe('');
  const names = Array.from({ length: 20 }, (_, i) => `n${i}`);
  await Promise.all(
    names.map(name => registry.write(key, { [name]: { value: 2n ** 60n, type: 'REG_QWORD' } })),
  );
  expect(new Set(await Promise.all(names.map(name => registry.read(key.toUpperCase(), name))))).toEqual(
    new Set([String(2n ** 60n)]),
  );
  writeFileSync(path, readFileSync(path, 'utf8').slice(0, 40));
  expect(await registry.read(key, 'n1')).toBe('');
  await registry.write(key, { a: { value: 'b', type: 'REG_SZ' } });
  expect(await registry.read(key, 'a')).toBe('b');
  rmSync(folder, { recursive: true });
});

test('texts of a page cannot add options to a dialog', () => {
  const options = {
    title: '--version',
    defaultPath: '--x',
    filters: [{ name: 'Pictures', extensions: ['png', 'jpg'] }],
  };
  const args = zenityArguments(options);
  expect(args).toContain('--title=--version');
  expect(args).toContain('--filename=--x/');
  expect(args).toContain('--file-filter=Pictures | *.png *.jpg');
});

test.each([
  ['USB Headset Mic', 'USB Headset Mic'],
  ['扬声器 (USB Headset) (046d:0a44)', '扬声器 (USB Headset)'],
  ['耳机 (Buds) (Bluetooth)', '耳机 (Buds)'],
  ['通信 - 耳机 (Buds) (Bluetooth)', '耳机 (Buds)'],
  ['Headset', undefined],
])('the device that the browser calls "%s" is "%s"', (label, name) => {
  const devices = [{ name: 'USB Headset Mic' }, { name: '扬声器 (USB Headset)' }, { name: '耳机 (Buds)' }];
  expect(findDeviceByLabel(label, devices)?.name).toBe(name);
});
