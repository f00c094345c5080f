/** Programs that the scripts need and that no npm package brings. */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/** Installs packages on Debian and Ubuntu, as root or if sudo asks for no password. Returns false if it couldn't. */
export function installWithApt(...packages: string[]): boolean {
  if (!existsSync('/usr/bin/apt-get')) return false;
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  const runApt = (...args: string[]) => {
    // Waits up to five minutes for another installation, which holds the lock.
    const [command, ...rest] = [...asRoot, 'apt-get', '-qq', '-o', 'DPkg::Lock::Timeout=300', ...args];
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    return spawnSync(command!, rest, { stdio: 'inherit', env }).status === 0;
  };
  console.log(`Installing ${packages.join(', ')} with apt ...`);
  return runApt('update') && runApt('install', '-y', '--no-install-recommends', ...packages);
}

/** Ends the script with a sentence when a program is missing and can't be installed. */
export function ensurePrograms(programs: Readonly<Record<string, string>>): void {
  const findMissing = () => Object.keys(programs).filter(path => !existsSync(path));
  if (findMissing().length === 0) return;
  if (installWithApt(...Object.values(programs)) && findMissing().length === 0) return;
  console.error(
    `Please install ${Object.values(programs).join(', ')}: ${findMissing().join(', ')} is missing.`,
  );
  process.exit(1);
}
