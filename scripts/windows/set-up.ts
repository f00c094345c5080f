/**
 * A Windows to run this checkout on: Wine with the Chinese code page that most students have, the Node of Windows, and
 * a copy of the checkout with its packages for Windows. All of it is made once, outside the checkout: Wine's folder
 * has a link to the root of the disk, and tools that look through the checkout would follow it.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, existsSync, openSync } from 'node:fs';
import { copyFile, mkdir, open, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { shippedNode } from '../shipped-node';
import { ensurePrograms } from '../system-packages';
import { randomNumbersLibrary } from './random-numbers-library';

const WINE = '/usr/lib/wine/wine64';
const WINE_SERVER = '/usr/lib/wine/wineserver64';
const LOCALE = 'zh_CN.UTF-8';

const root = fileURLToPath(new URL('../..', import.meta.url));
const checkout = createHash('sha1').update(root).digest('hex').slice(0, 8);
const home = join(homedir(), '.cache/velmora-windows', checkout);
const prefix = join(home, 'wine');
const project = join(home, 'project');
const preload = join(project, 'scripts/windows/preload.cjs');

export interface PreparedWindows {
  driveC: string;
  /** Runs Node there, prints what it prints, and returns its exit code. */
  node(args: string[], env: NodeJS.ProcessEnv): Promise<number>;
  end(): void;
}

export async function prepareWindows(): Promise<PreparedWindows> {
  ensurePrograms({ [WINE]: 'wine64', '/usr/bin/localedef': 'locales' });
  await mkdir(home, { recursive: true });
  if (!existsSync(join(home, LOCALE))) {
    execFileSync('localedef', ['-i', 'zh_CN', '-f', 'UTF-8', join(home, LOCALE)], { stdio: 'inherit' });
  }
  if (!existsSync(prefix)) await installWindows();
  await emptyTemp();
  await copyProject();
  await installPackages();
  return {
    driveC: join(prefix, 'drive_c'),
    node: runNode,
    end: () => void spawnSync(WINE_SERVER, ['-k'], { env: wineEnvironment(prefix) }),
  };
}

function wineEnvironment(folder: string): NodeJS.ProcessEnv {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, NODE_OPTIONS: ___, ...env } = process.env;
  return {
    ...env,
    LOCPATH: home,
    LC_ALL: LOCALE,
    WINEPREFIX: folder,
    WINEDEBUG: '-all',
    // Otherwise Wine asks whether to install .NET and a browser.
    WINEDLLOVERRIDES: 'mscoree=;mshtml=',
  };
}

async function installWindows(): Promise<void> {
  console.log('Setting up Wine ...');
  const newPrefix = `${prefix}.new`;
  await rm(newPrefix, { recursive: true, force: true });
  const env = wineEnvironment(newPrefix);
  const run = (program: string, ...args: string[]) => execFileSync(program, args, { env, stdio: 'ignore' });
  run(WINE, 'wineboot', '--init');
  run(WINE, 'winecfg', '-v', 'win10');
  run(WINE_SERVER, '--wait');
  await writeFile(join(newPrefix, 'drive_c/windows/system32/bcryptprimitives.dll'), randomNumbersLibrary());
  await rename(newPrefix, prefix);
}

/** Removes the files that earlier tests have left: Windows can't remove a file that is open. */
async function emptyTemp(): Promise<void> {
  const temp = join(prefix, 'drive_c/users', userInfo().username, 'Temp');
  await rm(temp, { recursive: true, force: true });
  await mkdir(temp, { recursive: true });
}

/** Copies the files of the checkout as they are, with changes that aren't committed, but without what git ignores. */
async function copyProject(): Promise<void> {
  await mkdir(project, { recursive: true });
  for (const name of await readdir(project)) {
    if (name !== 'node_modules') await rm(join(project, name), { recursive: true });
  }
  const list = ['ls-files', '--cached', '--others', '--exclude-standard', '-z'];
  const files = execFileSync('git', list, { cwd: root, encoding: 'utf8' }).split('\0').filter(Boolean);
  for (const file of files) {
    if (!existsSync(join(root, file))) continue;
    await mkdir(dirname(join(project, file)), { recursive: true });
    await copyFile(join(root, file), join(project, file));
  }
}

/** Installs the packages from Linux, since there is no npm under Wine. Leaves the same note as scripts/run.mjs. */
async function installPackages(): Promise<void> {
  const lock = await readFile(join(project, 'package-lock.json'), 'utf8');
  const installed = join(project, 'node_modules/.velmora-lock.json');
  if (existsSync(installed) && (await readFile(installed, 'utf8')) === lock) return;
  console.log('Installing packages for Windows ...');
  const quiet = ['--ignore-scripts', '--no-audit', '--no-fund'];
  execFileSync('npm', ['ci', '--os=win32', '--cpu=x64', ...quiet], { cwd: project, stdio: 'inherit' });
  await writeFile(installed, lock);
}

/**
 * Makes a copy of Node that starts under Wine. There VirtualAlloc2 exists but can't reserve what Node wants. In the copy
 * its name is misspelt, so Node doesn't find it, and reserves memory as on older versions of Windows.
 */
async function nodeForWine(): Promise<string> {
  const program = join(home, 'node.exe');
  const node = await readFile(shippedNode('win-x64'));
  node.write('X', node.indexOf('VirtualAlloc2'));
  await writeFile(program, node);
  return program;
}

async function runNode(args: string[], env: NodeJS.ProcessEnv): Promise<number> {
  // Under Wine Node can't write into a pipe of Linux. It writes into a file, which is read as it grows.
  const outputFile = join(home, 'output.txt');
  const output = openSync(outputFile, 'w');
  const child = spawn(WINE, [await nodeForWine(), ...args], {
    cwd: project,
    env: {
      ...wineEnvironment(prefix),
      NODE_OPTIONS: `--require ${onDriveZ(preload)}`,
      // The client doesn't get to start this program: preload.cjs gives it the browser of Linux instead.
      VELMORA_BROWSER: onDriveZ(WINE),
      ...env,
    },
    stdio: ['ignore', output, output],
  });
  closeSync(output);
  const exit = once(child, 'exit');
  let isRunning = true;
  exit.then(() => {
    isRunning = false;
  });
  const file = await open(outputFile);
  do {
    await delay(200);
    for (let isEnd = false; !isEnd; ) {
      const { bytesRead, buffer } = await file.read();
      process.stdout.write(buffer.subarray(0, bytesRead));
      isEnd = bytesRead === 0;
    }
  } while (isRunning);
  await file.close();
  return (await exit)[0] ?? 1;
}

/** Drive Z is the root of Linux. NODE_OPTIONS takes slashes there, and would read a backslash as an escape. */
const onDriveZ = (path: string): string => `Z:${path}`;
