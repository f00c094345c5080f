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
import { fetchShippedNode } from '../shipped-node';
import { ensurePrograms } from '../system-packages';
import { createRandomNumbersLibrary } from './random-numbers-library';

const WINE_PATH = '/usr/lib/wine/wine64';
const WINE_SERVER_PATH = '/usr/lib/wine/wineserver64';
const LOCALE = 'zh_CN.UTF-8';

const root = fileURLToPath(new URL('../..', import.meta.url));
const checkoutId = createHash('sha1').update(root).digest('hex').slice(0, 8);
const setUpFolder = join(homedir(), '.cache/velmora-windows', checkoutId);
const wineFolder = join(setUpFolder, 'wine');
const projectFolder = join(setUpFolder, 'project');
const preloadPath = join(projectFolder, 'scripts/windows/preload.cjs');

export interface PreparedWindows {
  driveCFolder: string;
  /** Runs Node there, prints what it prints, and returns its exit code. */
  runNode(args: string[], env: NodeJS.ProcessEnv): Promise<number>;
  end(): void;
}

export async function prepareWindows(): Promise<PreparedWindows> {
  ensurePrograms({ [WINE_PATH]: 'wine64', '/usr/bin/localedef': 'locales' });
  await mkdir(setUpFolder, { recursive: true });
  if (!existsSync(join(setUpFolder, LOCALE))) {
    execFileSync('localedef', ['-i', 'zh_CN', '-f', 'UTF-8', join(setUpFolder, LOCALE)], {
      stdio: 'inherit',
    });
  }
  if (!existsSync(wineFolder)) await installWindows();
  await emptyTemp();
  await copyProject();
  await installPackages();
  return {
    driveCFolder: join(wineFolder, 'drive_c'),
    runNode,
    end: () => void spawnSync(WINE_SERVER_PATH, ['-k'], { env: createWineEnvironment(wineFolder) }),
  };
}

function createWineEnvironment(folder: string): NodeJS.ProcessEnv {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, NODE_OPTIONS: ___, ...env } = process.env;
  return {
    ...env,
    LOCPATH: setUpFolder,
    LC_ALL: LOCALE,
    WINEPREFIX: folder,
    WINEDEBUG: '-all',
    // Otherwise Wine asks whether to install .NET and a browser.
    WINEDLLOVERRIDES: 'mscoree=;mshtml=',
  };
}

async function installWindows(): Promise<void> {
  console.log('Setting up Wine ...');
  const newWineFolder = `${wineFolder}.new`;
  await rm(newWineFolder, { recursive: true, force: true });
  const env = createWineEnvironment(newWineFolder);
  const run = (programPath: string, ...args: string[]) =>
    execFileSync(programPath, args, { env, stdio: 'ignore' });
  run(WINE_PATH, 'wineboot', '--init');
  run(WINE_PATH, 'winecfg', '-v', 'win10');
  run(WINE_SERVER_PATH, '--wait');
  await writeFile(
    join(newWineFolder, 'drive_c/windows/system32/bcryptprimitives.dll'),
    createRandomNumbersLibrary(),
  );
  await rename(newWineFolder, wineFolder);
}

/** Removes the files that earlier tests have left: Windows can't remove a file that is open. */
async function emptyTemp(): Promise<void> {
  const tempFolder = join(wineFolder, 'drive_c/users', userInfo().username, 'Temp');
  await rm(tempFolder, { recursive: true, force: true });
  await mkdir(tempFolder, { recursive: true });
}

/** Copies the files of the checkout as they are, with changes that aren't committed, but without what git ignores. */
async function copyProject(): Promise<void> {
  await mkdir(projectFolder, { recursive: true });
  for (const name of await readdir(projectFolder)) {
    if (name !== 'node_modules') await rm(join(projectFolder, name), { recursive: true });
  }
  const listArguments = ['ls-files', '--cached', '--others', '--exclude-standard', '-z'];
  const files = execFileSync('git', listArguments, { cwd: root, encoding: 'utf8' })
    .split('\0')
    .filter(Boolean);
  for (const file of files) {
    if (!existsSync(join(root, file))) continue;
    await mkdir(dirname(join(projectFolder, file)), { recursive: true });
    await copyFile(join(root, file), join(projectFolder, file));
  }
}

/** Installs the packages from Linux, since there is no npm under Wine. Leaves the same note as scripts/run.mjs. */
async function installPackages(): Promise<void> {
  const lockText = await readFile(join(projectFolder, 'package-lock.json'), 'utf8');
  const installedLockPath = join(projectFolder, 'node_modules/.velmora-lock.json');
  if (existsSync(installedLockPath) && (await readFile(installedLockPath, 'utf8')) === lockText) return;
  console.log('Installing packages for Windows ...');
  const quietOptions = ['--ignore-scripts', '--no-audit', '--no-fund'];
  execFileSync('npm', ['ci', '--os=win32', '--cpu=x64', ...quietOptions], {
    cwd: projectFolder,
    stdio: 'inherit',
  });
  await writeFile(installedLockPath, lockText);
}

/**
 * Makes a copy of Node that starts under Wine. There VirtualAlloc2 exists but can't reserve what Node wants. In the copy
 * its name is misspelt, so Node doesn't find it, and reserves memory as on older versions of Windows.
 */
async function makeNodeForWine(): Promise<string> {
  const programPath = join(setUpFolder, 'node.exe');
  const programContent = await readFile(fetchShippedNode('win-x64'));
  programContent.write('X', programContent.indexOf('VirtualAlloc2'));
  await writeFile(programPath, programContent);
  return programPath;
}

async function runNode(args: string[], env: NodeJS.ProcessEnv): Promise<number> {
  // Under Wine Node can't write into a pipe of Linux. It writes into a file, which is read as it grows.
  const outputPath = join(setUpFolder, 'output.txt');
  const outputDescriptor = openSync(outputPath, 'w');
  const child = spawn(WINE_PATH, [await makeNodeForWine(), ...args], {
    cwd: projectFolder,
    env: {
      ...createWineEnvironment(wineFolder),
      NODE_OPTIONS: `--require ${onDriveZ(preloadPath)}`,
      // The client doesn't get to start this program: preload.cjs gives it the browser of Linux instead.
      VELMORA_BROWSER: onDriveZ(WINE_PATH),
      ...env,
    },
    stdio: ['ignore', outputDescriptor, outputDescriptor],
  });
  closeSync(outputDescriptor);
  const whenExited = once(child, 'exit');
  let isRunning = true;
  whenExited.then(() => {
    isRunning = false;
  });
  const file = await open(outputPath);
  do {
    await delay(200);
    for (let isEnd = false; !isEnd; ) {
      const { bytesRead, buffer } = await file.read();
      process.stdout.write(buffer.subarray(0, bytesRead));
      isEnd = bytesRead === 0;
    }
  } while (isRunning);
  await file.close();
  return (await whenExited)[0] ?? 1;
}

/** Drive Z is the root of Linux. NODE_OPTIONS takes slashes there, and would read a backslash as an escape. */
const onDriveZ = (path: string): string => `Z:${path}`;
