/**
 * `npm run smoke`: uses the real client as a student does, headless and with the stand-in service. Prints a line for
 * each step, saves pictures of the windows to out/smoke/, and ends at the first step that fails. As root on Linux it runs
 * on a private internet, where the service has many hosts over https.
 *
 * `-- --desktop` opens the windows on a display. There the client minimises those that it would otherwise hide, as it
 * does on Windows and macOS. The pictures are in out/smoke-desktop/. `-- --until "<step>"` ends after that step.
 * `-- --from "<step>"` begins with that step, which works only if the step doesn't need the ones before it. Most steps
 * need the student to be signed in. `-- --part home|class|clients` runs one part of the test, with pictures in
 * out/smoke-<part>/. With `-- --built` the client isn't built again.
 */
import { rmSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { DrivenClient } from '../driver/client';
import { createHomeEnvironment } from '../driver/own-home';
import { PATIENCE } from '../driver/patience';
import { hasPrivateInternet } from '../service/public-hosts';
import { readEngineVersion } from '../src/shell/application/engine-version';
import { isUntried, TRIED_VERSION } from '../src/shell/engine/find-browser';
import { ensureBrowser } from './browser';
import { openDisplay } from './display';
import { rerunOnPrivateInternet } from './private-internet';
import { fetchNodeForTests } from './shipped-node';
import type { Context } from './smoke/context';
import { steps as allSteps, parts } from './smoke/student';
import { buildWithStandIn, startStandIn } from './stand-in';

const isOnDisplay = process.argv.includes('--desktop');
const partName = readArgument('--part');
const steps = partName === undefined ? allSteps : parts[partName];
if (!steps) throw new Error(`No part is called "${partName}", only ${Object.keys(parts).join(', ')}.`);
const folderName = ['smoke', isOnDisplay && 'desktop', partName].filter(Boolean).join('-');
const pictureFolder = fileURLToPath(new URL(`../out/${folderName}`, import.meta.url));
const NAME_WIDTH = 58;
/** No step takes longer, unless the client hangs. */
const STEP_LIMIT_MS = 180_000 * PATIENCE;
/** Time for all clients to end after the last step. */
const END_LIMIT_MS = 60_000 * PATIENCE;
const [firstIndex, lastIndex] = [findStepIndex('--from', 0), findStepIndex('--until', steps.length - 1)];
if (firstIndex > lastIndex) throw new Error('The step after "--until" comes before the step after "--from".');

await ensureBrowser();
if (!isOnDisplay && !hasPrivateInternet) {
  // Downloads the Node of the installed client, because the private internet leads nowhere.
  fetchNodeForTests();
  const exitCode = rerunOnPrivateInternet();
  if (exitCode !== undefined) process.exit(exitCode);
  console.log(
    'The private internet needs Linux, and root with the right to create namespaces. Without it the stand-in is one host, over http.',
  );
}
if (!process.argv.includes('--built')) await buildWithStandIn({ withDriver: true });
await rm(pictureFolder, { recursive: true, force: true });

// Blanks, signs and Chinese letters, as in the folders of students, which bear their names.
const homeFolder = await mkdtemp(join(tmpdir(), 'velmora 李 雷 & 100%#'));
process.once('exit', removeHomeFolder);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(1));
// Headless, pages obey their content policies. On a display, the client has the setting with which it ships.
const service = await startStandIn(join(pictureFolder, 'runtime.json'), {
  pagePolicies: isOnDisplay ? 0 : 1,
});
const env = {
  ...createHomeEnvironment(homeFolder, join(pictureFolder, 'runtime.json')),
  ...(isOnDisplay ? await createDisplayEnvironment() : { VELMORA_HEADLESS: '1' }),
};

/** The student's client. The first step that uses it starts it. */
let client: DrivenClient | undefined;
let lastPictureNumber = 0;
const context: Context = {
  get client() {
    client ??= new DrivenClient({ env });
    return client;
  },
  restart() {
    client = new DrivenClient({ env });
  },
  service,
  env,
  homeFolder,
  photograph: (name, target = context.client) =>
    target.photograph(pictureFolder, `${String(++lastPictureNumber).padStart(2, '0')}-${name}`),
};

try {
  for (const [name, run] of steps.slice(firstIndex, lastIndex + 1)) {
    const startTime = performance.now();
    process.stdout.write(`${name} `.padEnd(NAME_WIDTH, '.'));
    const remark = await Promise.race([run(context), failWhenTooLate()]);
    console.log(
      `${String(Math.round(performance.now() - startTime)).padStart(6)} ms${remark ? `  ${remark}` : ''}`,
    );
  }
  console.log(`${lastIndex - firstIndex + 1} steps happened. Pictures: ${relative('', pictureFolder)}/`);
} catch (error) {
  console.log(' did not happen');
  console.error(error);
  await writeFile(
    join(pictureFolder, 'failure.log'),
    DrivenClient.all.map(({ output }) => output).join('\n'),
  );
  console.error(
    `What the clients wrote: ${relative('', pictureFolder)}/failure.log. Pictures are beside it.`,
  );
  process.exitCode = 1;
}
if (isUntried(readEngineVersion()))
  console.warn(`This browser is newer than version ${TRIED_VERSION}, the last with which the smoke test is known to pass.
If a step has failed, that may be the cause. If all parts pass, raise TRIED_VERSION in src/shell/engine/find-browser.ts.`);
// A client that hangs would keep this process open without end.
setTimeout(() => {
  console.error('A client did not end, and is killed.');
  process.exit(1);
}, END_LIMIT_MS);
if (process.exitCode) {
  await Promise.allSettled(
    DrivenClient.all.map((drivenClient, index) =>
      drivenClient.photograph(pictureFolder, `failure-${index + 1}`),
    ),
  );
}
await Promise.all(DrivenClient.all.map(drivenClient => drivenClient.quit()));
await service.close();
process.exit();

/**
 * Also called after Ctrl+C, and when `npm test` ends this part because another one has failed. With installed clients in it,
 * the folder has 250 MB.
 */
function removeHomeFolder(): void {
  for (const drivenClient of DrivenClient.all) drivenClient.process.kill('SIGKILL');
  // Their browsers go on writing for a moment.
  for (let attempt = 0; attempt < 20; attempt++) {
    try {
      rmSync(homeFolder, { recursive: true, force: true, maxRetries: 1, retryDelay: 200 });
      return;
    } catch {}
  }
}

function readArgument(option: string): string | undefined {
  const index = process.argv.indexOf(option);
  return index < 0 ? undefined : (process.argv[index + 1] ?? '');
}

function findStepIndex(option: string, defaultIndex: number): number {
  const name = readArgument(option);
  if (name === undefined) return defaultIndex;
  const index = steps!.findIndex(step => step[0] === name);
  if (index < 0) throw new Error(`No step is called "${name}".`);
  return index;
}

async function failWhenTooLate(): Promise<never> {
  await delay(STEP_LIMIT_MS, undefined, { ref: false });
  throw new Error(`not done after ${STEP_LIMIT_MS} ms`);
}

async function createDisplayEnvironment(): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return {};
  return { DISPLAY: (await openDisplay()).name, WAYLAND_DISPLAY: '', VELMORA_WITHOUT_X11: '1' };
}
