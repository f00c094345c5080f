import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { findBrowser } from './find-browser';

const CHROME_PATH = 'Google/Chrome/Application/chrome.exe';
const EDGE_PATH = 'Microsoft/Edge/Application/msedge.exe';
const OWN_BROWSER_PATH = 'Velmora/browser/chrome.exe';

function createEmptyFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-programs-'));
  onTestFinished(() => removeFolder(folder));
  return folder;
}

test.each([
  ['Chrome comes first', { [CHROME_PATH]: '147.0.7727.24', [EDGE_PATH]: '156.0.4100.2' }, CHROME_PATH],
  [
    'Edge replaces an old Chrome',
    { [CHROME_PATH]: '109.0.5414.120', [EDGE_PATH]: '156.0.4100.2' },
    EDGE_PATH,
  ],
  ['an old browser is better than none', { [CHROME_PATH]: '109.0.5414.120' }, CHROME_PATH],
  [
    "the client's own browser comes before Chrome",
    { [CHROME_PATH]: '156.0.8078.24', [OWN_BROWSER_PATH]: '147.0.7727.24' },
    OWN_BROWSER_PATH,
  ],
])('on Windows %s', (_, versions, expectedPath) => {
  const programFolder = createEmptyFolder();
  for (const [relativePath, version] of Object.entries(versions)) {
    for (const folder of [version, '99.0.4844.51'])
      mkdirSync(join(programFolder, relativePath, '..', folder), { recursive: true });
    writeFileSync(join(programFolder, relativePath), '');
  }
  // Another user may have put a program into a folder of the path.
  const toolFolder = createEmptyFolder();
  writeFileSync(join(toolFolder, 'chromium'), '');
  const clientPath = join(programFolder, 'Velmora', 'Velmora.exe');
  expect(findBrowser({ PROGRAMFILES: programFolder, PATH: toolFolder }, 'win32', clientPath)).toBe(
    join(programFolder, expectedPath),
  );
});

const onUnix = test.skipIf(process.platform === 'win32');

onUnix("on macOS, Chrome is found in the user's own folder, and comes before browsers on the path", () => {
  const [home, toolFolder] = [createEmptyFolder(), createEmptyFolder()];
  const chromePath = join(home, 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome');
  mkdirSync(join(chromePath, '..'), { recursive: true });
  for (const path of [chromePath, join(toolFolder, 'chromium')]) writeFileSync(path, '');
  expect(findBrowser({ HOME: home, PATH: toolFolder }, 'darwin')).toBe(chromePath);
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
