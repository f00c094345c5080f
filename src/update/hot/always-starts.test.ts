/** The installed program as it ships, around a client that only says its version. */
import { type ChildProcess, execFile, fork, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { PATIENCE } from '../../../driver/patience';
import { createUpdateBundle, packageClientForThisComputer } from '../../../scripts/installed-client';
import { addPackageFile, peer } from '../../../service/peers/package-files';
import { Service } from '../../../service/server';
import { REPORT_FUNCTION } from '../../base/files/program-trial';
import { writeArchive } from '../../base/files/resource-archive';
import { bundle } from '../../downloads/testing';
import { CONFIG_PATH, resourcePaths, updatePaths } from './resources';
import { HotUpdateWorker } from './worker';

// Loads nothing. By this, `vitest related` finds this file, which only starts these programs.
import.meta.glob(['./child.ts', '../../../app/installed.ts']);

const ROUNDS = Number(process.env.KILL_ROUNDS ?? 4);
const isWindows = process.platform === 'win32';

const service = new Service([peer]);
const root = mkdtempSync(join(tmpdir(), 'velmora 更新 '));
const programPath = join(root, 'program', isWindows ? 'Velmora.exe' : 'velmora');
const resourcesFolder = join(root, 'program/resources');
const freshFolder = join(root, 'fresh');
const paths = resourcePaths(resourcesFolder);
const env: NodeJS.ProcessEnv & { LOCALAPPDATA: string } = {
  ...process.env,
  XDG_CONFIG_HOME: join(root, 'data'),
  LOCALAPPDATA: join(root, 'data'),
  // The client has a configuration of its own.
  VELMORA_RUNTIME_CONFIG: '',
};
const programsFolder = join(env.LOCALAPPDATA, 'Small/program');
let url: string;

/** What a client tells of its start. */
const reportScript = (outcome: string) => `globalThis.${REPORT_FUNCTION}?.('${outcome}');`;
const GOOD_START = `${reportScript('called')} ${reportScript('excused')}`;

/** Makes a client. It prints its own version number and that of its configuration, and then runs `endScript`. */
function createClient(appVersionCode: number, endScript = GOOD_START): string {
  const appRoot = join(root, String(appVersionCode));
  mkdirSync(join(appRoot, 'config/appConfig'), { recursive: true });
  writeFileSync(
    join(appRoot, CONFIG_PATH),
    JSON.stringify({ appName: 'Small', appVersionCode, appVersion: '1' }),
  );
  writeFileSync(join(appRoot, 'large.bin'), randomBytes(3_000_000));
  bundle('src/update/hot/child.ts', join(appRoot, 'child/hot.mjs'));
  writeFileSync(
    join(appRoot, 'main.js'),
    `const { readFileSync, writeSync } = require('node:fs');
    const config = process.env.VELMORA_RUNTIME_CONFIG || process.env.VELMORA_APP_ROOT + '/${CONFIG_PATH}';
    writeSync(1, '\\n${appVersionCode} ' + JSON.parse(readFileSync(config, 'utf8')).appVersionCode);
    ${endScript}`,
  );
  return appRoot;
}

beforeAll(async () => {
  await service.start();
  const origin = await service.openHost('secure', 0, true);
  await packageClientForThisComputer(join(root, 'program'), createClient(1));
  await cp(resourcesFolder, freshFolder, { recursive: true });
  url = origin + addPackageFile('update.zip', await createUpdateBundle(createClient(2))).path;
}, 60_000 * PATIENCE);
afterAll(async () => {
  await service.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});
beforeEach(reinstall);

function reinstall(): void {
  for (const path of [paths.archive, paths.config])
    copyFileSync(path.replace(resourcesFolder, freshFolder), path);
  rmSync(paths.staged, { recursive: true, force: true });
}

const runProgram = promisify(execFile);

/** The last line that the client prints when it starts. */
const startClient = async () => lastLine((await runProgram(programPath, [], { env })).stdout);
const lastLine = (text: string) => text.split('\n').at(-1);

/** The last lines of several starts, one after the other. They may fail. */
async function startRepeatedly(times: number): Promise<(string | undefined)[]> {
  const outputs = [];
  for (let time = 0; time < times; time++) {
    outputs.push(await startClient().catch(({ stdout }) => lastLine(stdout)));
  }
  return outputs;
}

/** Puts a client's archive and configuration in place, as a hot update does. */
async function putInPlace(clientFolder: string): Promise<void> {
  await writeArchive(paths.archive, clientFolder, ['main.js', CONFIG_PATH]);
  copyFileSync(join(clientFolder, CONFIG_PATH), paths.config);
}

const startWorker = () =>
  fork(join(root, '1/child/hot.mjs'), [url, resourcesFolder], {
    execPath: programPath,
    execArgv: [],
    env: { ...env, VELMORA_APP_ROOT: join(programsFolder, 'this version') },
    silent: true,
  });
const startFileReplacer = () =>
  spawn(programPath, [`--resourcesPath=${resourcesFolder}`], { env, stdio: 'ignore' });
const stageUpdate = () =>
  new HotUpdateWorker({
    url,
    folder: resourcesFolder,
    isWindows: true,
    trust: {},
    sendResult: async () => {},
  }).run();

test('the helper puts in place what the worker has staged, and completes the result', async () => {
  await stageUpdate();
  expect(await startClient()).toBe('1 1');
  await once(startFileReplacer(), 'exit');
  expect(await startClient()).toBe('2 2');
  expect(existsSync(paths.staged)).toBe(false);
  expect(JSON.parse(readFileSync(paths.result, 'utf8'))).toMatchObject({
    isSuccess: true,
    appVersionCode: 2,
    fileName: 'update.zip',
    replaceTime: expect.any(Number),
    winLogList: expect.arrayContaining([{ text: 'asar文件覆盖成功', type: 'info' }]),
  });
});

test('the worker unpacks the new version, which then starts without its archive', async () => {
  rmSync(programsFolder, { recursive: true, force: true });
  await once(startWorker(), 'exit');
  rmSync(paths.staged, { recursive: true, force: true });
  rmSync(paths.archive);
  expect(await startClient()).toBe('2 2');
});

test('clients of two users fetch the same update at the same time', async () => {
  const workers = [startWorker(), startWorker()];
  const whenEnded = Promise.all(workers.map(worker => once(worker, 'exit')));
  const results = await Promise.all(workers.map(worker => once(worker, 'message')));
  expect(results.map(([{ isSuccess }]) => isSuccess)).toEqual([true, true]);
  await whenEnded;
});

/**
 * Whichever process is killed at any moment: the client starts, and its configuration is never newer than its files.
 */
const GOOD_OUTPUTS = ['1 1', '2 1', '2 2'];

test.each<[who: string, startVictim: () => Promise<ChildProcess>, maxDelayMs: number]>([
  ['worker', async () => startWorker(), 400],
  ['helper', () => stageUpdate().then(startFileReplacer), 200],
  ['client during its first start', async () => spawn(programPath, { env, stdio: 'ignore' }), 150],
])(
  'the client still starts after the %s was killed at any moment',
  { timeout: (20_000 + ROUNDS * 5000) * PATIENCE },
  async (_who, startVictim, maxDelayMs) => {
    for (let round = 0; round < ROUNDS; round++) {
      reinstall();
      rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
      const victim = await startVictim();
      const whenEnded = once(victim, 'exit');
      await sleep(Math.random() * maxDelayMs * PATIENCE);
      victim.kill('SIGKILL');
      await whenEnded;
      expect(GOOD_OUTPUTS).toContain(await startClient());
    }
  },
);

test.each([
  ['half an archive', '1 1', () => truncateSync(paths.archive, 2_000_000)],
  ['no archive', '1 1', () => rmSync(paths.archive)],
  ['half a configuration', '2 2', () => truncateSync(paths.config, 20)],
])('with %s the last program still starts, under its own version number', async (_what, output, damage) => {
  expect(await startClient()).toBe('1 1');
  await stageUpdate();
  await once(startFileReplacer(), 'exit');
  damage();
  expect(await startClient()).toBe(output);
});

test.each([
  ['half a', () => truncateSync(paths.config, 20)],
  ['no', () => rmSync(paths.config)],
])('a client with %s configuration is still updated to the next version', async (_what, damage) => {
  damage();
  await stageUpdate();
  await once(startFileReplacer(), 'exit');
  expect(await startClient()).toBe('2 2');
});

test('a staged update that a power cut has damaged is not installed', async () => {
  await stageUpdate();
  const { archive } = updatePaths(paths.staged);
  writeFileSync(archive, Buffer.alloc(statSync(archive).size));
  await once(startFileReplacer(), 'exit');
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  expect(await startClient()).toBe('1 1');
  expect(existsSync(paths.staged)).toBe(false);
  expect(JSON.parse(readFileSync(paths.result, 'utf8'))).toMatchObject({
    isSuccess: false,
    msg: 'diffError',
  });
});

test.skipIf(process.platform !== 'linux')(
  'a client without any program to start shows an error that asks to install it again',
  async () => {
    const boxFolder = join(root, 'box');
    mkdirSync(boxFolder, { recursive: true });
    writeFileSync(join(boxFolder, 'zenity'), `#!/bin/sh\necho "$@" >> '${boxFolder}/says'`, { mode: 0o755 });
    truncateSync(paths.archive, 2_000_000);
    rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
    const displayEnv = {
      ...env,
      PATH: `${boxFolder}:${process.env.PATH}`,
      DISPLAY: ':0',
      VELMORA_HEADLESS: '',
    };
    await expect(runProgram(programPath, [], { env: displayEnv })).rejects.toThrow('cut off');
    expect(readFileSync(join(boxFolder, 'says'), 'utf8')).toContain('软件文件已损坏，请重新安装软件哦');
  },
);

/** Damages the only program that is laid out, as a power cut may: its file has its old length, but lost its content. */
function damageProgram(): void {
  const mainPath = join(programsFolder, readdirSync(programsFolder)[0]!, 'main.js');
  writeFileSync(mainPath, Buffer.alloc(statSync(mainPath).size));
}

test('a program that was damaged on the disk is unpacked again at the next start', async () => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  await startClient();
  damageProgram();
  await expect(startClient()).rejects.toThrow('does not load');
  expect(await startClient()).toBe('1 1');
});

const [OLD, NEW] = ['1 1', '3 3'];

test.each<[what: string, endScript: string, outputs: string[]]>([
  ['works is kept', GOOD_START, [NEW, NEW, NEW, NEW]],
  ['does not load is never used', `require('./forgotten')`, [OLD, OLD, OLD, OLD]],
  [
    'throws while it starts is given up after two starts',
    `setTimeout(() => { throw 'a fault' })`,
    [NEW, NEW, OLD, OLD],
  ],
  ['ends itself is given up after two starts', 'process.exit()', [NEW, NEW, OLD, OLD]],
  [
    'shows a dead page until it is closed is given up after two starts',
    'setTimeout(process.exit, 50)',
    [NEW, NEW, OLD, OLD],
  ],
  [
    'ends itself after its home page has called is given up after two starts',
    reportScript('called'),
    [NEW, NEW, OLD, OLD],
  ],
  ['ends at once, as any version would here, is kept', reportScript('excused'), [NEW, NEW, NEW, NEW]],
  // The version before reaches its home page, so this one is at fault.
  [
    'finds no home page, unlike the version before, is given up after four starts',
    reportScript('no home'),
    [NEW, NEW, OLD, NEW, NEW, OLD, OLD, OLD],
  ],
  [
    'is killed each time is given up after four starts',
    `process.kill(process.pid, 'SIGKILL')`,
    [NEW, NEW, OLD, NEW, NEW, OLD, OLD, OLD],
  ],
  [
    'shows the error page first, and hangs on its home page, each time is given up after four starts',
    `${reportScript('no home')} ${reportScript('called')} process.kill(process.pid, 'SIGKILL')`,
    [NEW, NEW, OLD, NEW, NEW, OLD, OLD, OLD],
  ],
  [
    'hangs on its home page each time is given up after four starts',
    `${reportScript('called')} process.kill(process.pid, 'SIGKILL')`,
    [NEW, NEW, OLD, NEW, NEW, OLD, OLD, OLD],
  ],
])('a next version that %s', { timeout: 20_000 * PATIENCE }, async (_what, endScript, expected) => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  expect(await startClient()).toBe(OLD);
  await putInPlace(createClient(3, endScript));
  expect(await startRepeatedly(expected.length)).toEqual(expected);
  // The client goes back to the last version that was good, not to the last one.
  await putInPlace(createClient(4, `require('./forgotten')`));
  expect(await startClient()).toBe(endScript === GOOD_START ? NEW : OLD);
  await putInPlace(createClient(5));
  expect(await startClient()).toBe('5 5');
});

test.each([
  ['fails', 'process.exit()'],
  ['is killed each time', `process.kill(process.pid, 'SIGKILL')`],
])(
  'a next version that %s is still started if the version before does not load',
  async (_what, endScript) => {
    rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
    expect(await startClient()).toBe(OLD);
    damageProgram();
    await putInPlace(createClient(3, endScript));
    expect(await startRepeatedly(4)).toEqual([NEW, NEW, NEW, NEW]);
  },
);

test('the version before learns why it runs, under the name that earlier versions know', async () => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  const printReason = `writeSync(1, '\\n' + JSON.stringify(process.env.VELMORA_WAY_BACK));`;
  await putInPlace(createClient(11, GOOD_START + printReason));
  await startClient();
  await putInPlace(createClient(12, `require('./forgotten')`));
  expect(await startClient()).toContain('it does not load');
});

test('a new version is kept after starts during which the service was down', async () => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  const whileUp = (outcome: string) => `if (process.env.IS_DOWN) ${reportScript('no home')} else ${outcome}`;
  await putInPlace(createClient(6, whileUp(GOOD_START)));
  expect(await startClient()).toBe('6 6');
  await putInPlace(createClient(7, whileUp(GOOD_START)));
  env.IS_DOWN = '1';
  expect(await startRepeatedly(7)).toEqual(['7 7', '7 7', '6 6', '7 7', '7 7', '6 6', '7 7']);
  delete env.IS_DOWN;
  expect(await startRepeatedly(4)).toEqual(['7 7', '7 7', '7 7', '7 7']);
});

test('second starts of a client that hangs do not prevent the return to the version before', async () => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  const unlessSecond = (endScript: string) =>
    `if (process.env.IS_SECOND) ${reportScript('excused')} else { ${endScript} }`;
  await putInPlace(createClient(9, unlessSecond(GOOD_START)));
  expect(await startClient()).toBe('9 9');
  await putInPlace(createClient(10, unlessSecond(`process.kill(process.pid, 'SIGKILL')`)));
  expect(await startRepeatedly(2)).toEqual(['10 10', '10 10']);
  env.IS_SECOND = '1';
  await startRepeatedly(3);
  delete env.IS_SECOND;
  expect(await startClient()).toBe('9 9');
});

test('a new version whose files are in use by another program starts as soon as they are free', async () => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  expect(await startClient()).toBe(OLD);
  const throwIfHeld = `if (process.env.IS_HELD) throw Object.assign(new Error('held'), { code: 'EBUSY' });`;
  await putInPlace(createClient(8, throwIfHeld + GOOD_START));
  env.IS_HELD = '1';
  expect(await startRepeatedly(3)).toEqual([OLD, OLD, OLD]);
  delete env.IS_HELD;
  expect(await startClient()).toBe('8 8');
});

test('a version that was given up is tried again after an installation', async () => {
  rmSync(env.LOCALAPPDATA, { recursive: true, force: true });
  expect(await startClient()).toBe(OLD);
  await putInPlace(createClient(3, 'process.exit()'));
  expect(await startRepeatedly(3)).toEqual([NEW, NEW, OLD]);
  utimesSync(programPath, 1, 1);
  expect(await startRepeatedly(3)).toEqual([NEW, NEW, OLD]);
});

test('clients that start at the same time while an update is being installed all start', async () => {
  await stageUpdate();
  const whenHelperEnded = once(startFileReplacer(), 'exit');
  const starts = Array.from({ length: 8 }, async (_, index) => {
    await sleep(index * 15);
    return startClient();
  });
  // A start during the swap may have used the old files with the new configuration.
  for (const output of await Promise.all(starts)) expect([...GOOD_OUTPUTS, '1 2']).toContain(output);
  await whenHelperEnded;
  expect(await startClient()).toBe('2 2');
});
