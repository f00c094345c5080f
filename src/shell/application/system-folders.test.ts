import { normalize } from 'node:path';
import { expect, test } from 'vitest';
import { createDesktopEntry } from './scheme-handler';
import { findFolder, readUserFolder } from './system-folders';

const facts = { env: {}, home: '/home/u', findMovedFolder: () => undefined };

test.each([
  ['linux', {}, '/home/u/.config'],
  ['linux', { XDG_CONFIG_HOME: '/data' }, '/data'],
  ['darwin', {}, '/home/u/Library/Application Support'],
  ['win32', { APPDATA: 'C:\\Roaming' }, 'C:\\Roaming'],
] as const)('application data on %s with %o is in %s', (platform, env, path) => {
  expect(normalize(findFolder('appData', { ...facts, platform, env }))).toBe(normalize(path));
});

test('a folder that the user has moved is found', () => {
  const text = '# comment\nXDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOCUMENTS_DIR="/data/documents"\n';
  expect(readUserFolder(text, 'XDG_DESKTOP_DIR', '/home/u')).toBe('/home/u/桌面');
  expect(readUserFolder(text, 'XDG_DOCUMENTS_DIR', '/home/u')).toBe('/data/documents');
  expect(readUserFolder(text, 'XDG_DOWNLOAD_DIR', '/home/u')).toBeUndefined();
});

test('the desktop entry escapes special characters in the command of the program, and leaves a plain path alone', () => {
  const entry = createDesktopEntry('velmora', 'Velmora', [
    '/opt/velmora',
    '/opt/my "app"/node',
    '/opt/$x/100%.js',
  ]);
  expect(entry).toContain('Exec=/opt/velmora "/opt/my \\\\"app\\\\"/node" "/opt/\\\\$x/100%%.js" %u\n');
});
