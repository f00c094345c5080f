import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { findBrowser } from './find-browser';

const CHROME = 'Google/Chrome/Application/chrome.exe';
const EDGE = 'Microsoft/Edge/Application/msedge.exe';
const OWN_BROWSER = 'Velmora/browser/chrome.exe';

function emptyFolder(): string {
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
])('on Windows %s', (_, installed, expected) => {
  const programs = emptyFolder();
  for (const [program, version] of Object.entries(installed)) {
    for (const folder of [version, '99.0.4844.51'])
      mkdirSync(join(programs, program, '..', folder), { recursive: true });
    writeFileSync(join(programs, program), '');
  }
  // Another user may have put a program into a folder of the path.
  const tools = emptyFolder();
  writeFileSync(join(tools, 'chromium'), '');
  const client = join(programs, 'Velmora', 'Velmora.exe');
  expect(findBrowser({ PROGRAMFILES: programs, PATH: tools }, 'win32', client)).toBe(
    join(programs, expected),
  );
});

const onUnix = test.skipIf(process.platform === 'win32');

onUnix("on macOS, Chrome is found in the user's own folder, and comes before browsers on the path", () => {
  const [home, tools] = [emptyFolder(), emptyFolder()];
  const chrome = join(home, 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome');
  mkdirSync(join(chrome, '..'), { recursive: true });
  for (const program of [chrome, join(tools, 'chromium')]) writeFileSync(program, '');
  expect(findBrowser({ HOME: home, PATH: tools }, 'darwin')).toBe(chrome);
});

onUnix("Ubuntu's Chromium is passed over, and so is a folder", () => {
  const programs = emptyFolder();
  const sources = emptyFolder();
  mkdirSync(join(sources, 'chromium'));
  writeFileSync(join(programs, 'snap'), '');
  symlinkSync('snap', join(programs, 'chromium'));
  writeFileSync(join(programs, 'chromium-browser'), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  writeFileSync(join(programs, 'google-chrome'), '#!/bin/sh\n');
  expect(findBrowser({ PATH: `${sources}:${programs}` }, 'linux')).toBe(join(programs, 'google-chrome'));
});
