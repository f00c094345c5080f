/** Makes sure that this computer has a browser that the shell can drive; installs it with a font for Chinese texts. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findBrowser } from '../src/shell/engine/find-browser';
import { installWithApt } from './system-packages';

const CHROME_URL = `https://dl.google.com/linux/direct/google-chrome-stable_current_${process.arch === 'arm64' ? 'arm64' : 'amd64'}.deb`;

export async function ensureBrowser(): Promise<void> {
  if (findBrowser()) return;
  console.log('No usable browser was found.');
  const isInstalled =
    installWithApt('fonts-noto-cjk') && (isUbuntu() ? await installChrome() : installWithApt('chromium'));
  if (isInstalled && findBrowser()) return;
  console.error(
    'Please install Chrome, Edge or Chromium (not as a snap), or name its program in the variable VELMORA_BROWSER.',
  );
  process.exit(1);
}

/** Ubuntu has Chromium only as a snap, which the client can't use. */
const isUbuntu = (): boolean => /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'));

async function installChrome(): Promise<boolean> {
  console.log('Downloading Google Chrome ...');
  const folder = mkdtempSync(join(tmpdir(), 'velmora-chrome-'));
  try {
    const response = await fetch(CHROME_URL);
    if (!response.ok) throw new Error(`the server answered ${response.status}`);
    const packagePath = join(folder, 'chrome.deb');
    writeFileSync(packagePath, new Uint8Array(await response.arrayBuffer()));
    return installWithApt(packagePath);
  } catch (error) {
    console.error('It could not be downloaded:', error);
    return false;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
