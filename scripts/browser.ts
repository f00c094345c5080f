/** Sees to it that this machine has a browser that the shell can drive, and letters for Chinese texts. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '../src/shell/engine/find-browser';

export function ensureBrowser(): void {
  if (findBrowser()) return;
  console.log('No Chromium-family browser found.');
  if (!installWithApt() || !findBrowser()) {
    console.error(
      'Please install Chromium (or a browser of its family), or name its program in the variable VELMORA_BROWSER.',
    );
    process.exit(1);
  }
}

/** Debian and Ubuntu, as root or where sudo asks for no password. */
function installWithApt(): boolean {
  if (!existsSync('/usr/bin/apt-get')) return false;
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  const apt = (...args: string[]) => {
    const [command, ...rest] = [...asRoot, 'apt-get', ...args];
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    return spawnSync(command!, rest, { stdio: 'inherit', env }).status === 0;
  };
  console.log('Installing chromium with apt ...');
  return apt('update', '-qq') && apt('install', '-y', '-qq', 'chromium', 'fonts-noto-cjk');
}
