import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { findBrowser } from './find-browser';

const CHROME = 'Google/Chrome/Application/chrome.exe';
const EDGE = 'Microsoft/Edge/Application/msedge.exe';
const OWN_BROWSER = 'Velmora/browser/chrome.exe';

function createEmptyFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-programs-'));
  onTestFinished(() => removeFolder(folder));
  return folder;
}

test.each([
  ['Chrome comes first', { [CHROME]: '147.0.7727.24', [EDGE]: '156.0.4100.2' }, CHROME],
  ['Edge replaces an old Chrome', { [CHROME]: '109.0.5414.120', [EDGE]: '156.0.4100.2' }, EDGE],
  ['an old browser is better than none', { [CHROME]: '109.0.5414.120' }, CHROME],
  [
    "the client's own browser comes before Chrome",
    { [CHROME]: '156.0.8078.24', [OWN_BROWSER]: '147.0.7727.24' },
    OWN_BROWSER,
  ],
])('on Windows %s', (_, versions, expected) => {
  const programFolder = createEmptyFolder();
  for (const [program, version] of Object.entries(versions)) {
    for (const folder of [version, '99.0.4844.51'])
      mkdirSync(join(programFolder, program, '..', folder), { recursive: true });
    writeFileSync(join(programFolder, program), '');
  }
  // Another user may have put a program into a folder of the path.
  const toolFolder = createEmptyFolder();
  writeFileSync(join(toolFolder, 'chromium'), '');
  const clientProgram = join(programFolder, 'Velmora', 'Velmora.exe');
  expect(findBrowser({ PROGRAMFILES: programFolder, PATH: toolFolder }, 'win32', clientProgram)).toBe(
    join(programFolder, expected),
  );
});

const onUnix = test.skipIf(process.platform === 'win32');

onUnix("on macOS, Chrome is found in the user's own folder, and comes before browsers on the path", () => {
  const [home, toolFolder] = [createEmptyFolder(), createEmptyFolder()];
  const chrome = join(home, 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome');
  mkdirSync(join(chrome, '..'), { recursive: true });
  for (const program of [chrome, join(toolFolder, 'chromium')]) writeFileSync(program, '');
  expect(findBrowser({ HOME: home, PATH: toolFolder }, 'darwin')).toBe(chrome);
});

onUnix("Ubuntu's Chromium is passed over, and so is a folder", () => {
  const programFolder = createEmptyFolder();
  const sourceFolder = createEmptyFolder();
  mkdirSync(join(sourceFolder, 'chromium'));
  writeFileSync(join(programFolder, 'snap'), '');
  symlinkSync('snap', join(programFolder, 'chromium'));
  writeFileSync(join(programFolder, 'chromium-browser'), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  writeFileSync(join(programFolder, 'google-chrome'), '#!/bin/sh\n');
  expect(findBrowser({ PATH: `${sourceFolder}:${programFolder}` }, 'linux')).toBe(
    join(programFolder, 'google-chrome'),
  );
});
