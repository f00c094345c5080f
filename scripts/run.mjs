/**
 * Entry of every npm script: sets up what a fresh checkout lacks, then runs `scripts/<name>.ts`.
 * Plain JavaScript over Node alone, since nothing is installed when it first runs.
 */
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';

const root = new URL('..', import.meta.url);
const installedLockFile = new URL('node_modules/.velmora-lock.json', root);
const [name, ...args] = process.argv.slice(2);

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Velmora needs Node 20.19 or later; this is ${process.versions.node}.`);
  process.exit(1);
}

installPackages();
// Imported only now, because it writes into `node_modules`, which the installation creates.
await import('./trust-stand-in.mjs');
const { status, signal } = run(process.execPath, ['--import', 'tsx', `scripts/${name}.ts`, ...args]);
process.exit(signal ? 1 : (status ?? 1));

/** Installs the packages if the lock file has changed since the last time. */
function installPackages() {
  if (isInstalled()) return;
  const endTurn = takeTurn();
  // Ctrl+C also reaches npm, which needs seconds to end. Until then, the next command must not install.
  process.once('SIGINT', () => process.exit(1));
  try {
    // Another process may have installed them while this one waited for its turn.
    if (isInstalled()) return;
    console.log('Installing packages ...');
    const options = ['--no-audit', '--no-fund', '--loglevel=error'];
    const { status } = run('npm', ['ci', ...options], { shell: process.platform === 'win32' });
    if (status !== 0) throw new Error('the packages could not be installed');
    copyFileSync(new URL('package-lock.json', root), installedLockFile);
  } finally {
    endTurn();
  }
}

function isInstalled() {
  const lockFile = new URL('package-lock.json', root);
  if (
    existsSync(installedLockFile) &&
    readFileSync(installedLockFile, 'utf8') === readFileSync(lockFile, 'utf8')
  )
    return true;
  // `npm ci` may have been run by hand. It writes this file last, so a file newer than the lock file means it is done.
  const npmLockStats = statSync(new URL('node_modules/.package-lock.json', root), { throwIfNoEntry: false });
  return npmLockStats !== undefined && npmLockStats.mtimeMs > statSync(lockFile).mtimeMs;
}

/**
 * Waits until no other process installs, because two installations at the same time would remove each other's files.
 * Returns a function that ends this process's turn.
 */
function takeTurn() {
  const turnFile = new URL('build/installing', root);
  mkdirSync(new URL('.', turnFile), { recursive: true });
  for (const clock = new Int32Array(new SharedArrayBuffer(4)); ; Atomics.wait(clock, 0, 0, 200)) {
    try {
      writeFileSync(turnFile, String(process.pid), { flag: 'wx' });
      return () => rmSync(turnFile, { force: true });
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
    }
    if (hasEnded(turnFile)) rmSync(turnFile, { force: true });
  }
}

/** True if the process whose id is in the file no longer runs: it was killed before it could end its turn. */
function hasEnded(turnFile) {
  try {
    process.kill(Number(readFileSync(turnFile, 'utf8')), 0);
    return false;
  } catch (error) {
    return error.code === 'ESRCH';
  }
}

function run(command, args, options) {
  return spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
}
