/**
 * Entry of every npm script: sets up what a fresh checkout lacks, then runs `scripts/<name>.ts`.
 * Plain JavaScript over Node alone, since nothing is installed when it first runs.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';

const root = new URL('..', import.meta.url);
const [name, ...args] = process.argv.slice(2);

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Velmora needs Node 20.19 or later; this is ${process.versions.node}.`);
  process.exit(1);
}

installPackages();
// Needs the folder that installing makes.
await import('./trust-stand-in.mjs');
const { status, signal } = run(process.execPath, ['--import', 'tsx', `scripts/${name}.ts`, ...args]);
process.exit(signal ? 1 : (status ?? 1));

/** Again only when the lock file has changed since the last time. */
function installPackages() {
  const lock = readFileSync(new URL('package-lock.json', root), 'utf8');
  const installed = new URL('node_modules/.velmora-lock.json', root);
  if (existsSync(installed) && readFileSync(installed, 'utf8') === lock) return;
  console.log('Installing packages ...');
  const { status } = run('npm', ['ci', '--no-audit', '--no-fund'], { shell: process.platform === 'win32' });
  if (status !== 0) process.exit(status ?? 1);
  writeFileSync(installed, lock);
}

function run(command, args, options) {
  return spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
}
