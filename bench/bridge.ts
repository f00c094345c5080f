/** What a classroom page's calls cost, beside the browser's own way to call the process that drives it. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { APP_ROOT } from '../scripts/build';
import { startStandIn } from '../scripts/stand-in';
import type { ShellPage } from '../src/shell/pages/page';
import { openClient } from './client';
import { inTurns, openShell, serve, timedCalls, WARM_UP } from './shell';
import { elsewhere, waitBeside } from './waiting';

/** Times the bare call, megabytes, milliseconds. */
export const LIMITS = { call: 1.3, growth: 2, values: 50 };

const ROUNDS = 31;
const PAGE = fileURLToPath(new URL('../driver/view.html', import.meta.url));
const READ = `EV2Client.invokeMethod.getMemoryData('isOnline')`;
const BIG = 20 * 2 ** 20;

export const measureBridge = async () => ({ ...(await measureCall()), ...(await measureLoad()) });

/** In the client as it is built, since the development runner takes its share of each call, and in a page at rest. */
async function measureCall() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-call-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    await client.page('/student/home');
    await client.scene('openRoom', PAGE, {});
    const { id } = await client.scene('createView', { name: 'bench', url: PAGE });
    const timed =
      (call: string, count = 200) =>
      () =>
        client.run(id, timedCalls(call, count)) as Promise<number>;
    const raw = await client.scene('offerRawCall', id);
    for (const call of [raw, READ]) await timed(call, WARM_UP)();
    const [rawCall, call] = await inTurns(ROUNDS, timed(raw), timed(READ));
    return { call: call!, rawCall: rawCall! };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function measureLoad() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-bridge-'));
  const { address, close } = await serve((request, response) => {
    response.setHeader('content-type', 'text/html');
    request.resume().once('end', () => response.end('<!doctype html>'));
  });
  await playService(folder, address);
  const { V2ActionManager } = await import('../src/bridge/main/room/room-channels');
  const { shell, engine } = await openShell(join(folder, 'profile'));
  try {
    new V2ActionManager(shell.messages)._bootstrap();
    const script = (name: string) => readFile(join(APP_ROOT, `bridge-scripts/${name}.js`), 'utf8');
    const bridge = { name: 'bw', source: await script('bw') };
    const window = shell.windows.create({ bridge });
    const page = window.page as ShellPage;
    await page.loadURL(address);
    const views = Array.from({ length: 8 }, () => shell.windows.createView({ bridge }));
    for (const view of views) {
      window.addView(view);
      await view.page.loadURL(address);
    }

    const push = () => {
      for (const view of views) view.page.send('news', { text: 'of the class' });
    };
    const use = async (times: number) => {
      await page.executeJavaScript(timedCalls(READ, times));
      for (let round = 0; round < times / 10; round++) push();
      await Promise.all(views.map(view => view.page.executeJavaScript('0')));
    };
    await use(1000);
    const before = usedMemory();
    await use(10_000);
    const growth = (usedMemory() - before) / 2 ** 20;

    const other = views[0]!.page as ShellPage;
    await other.loadURL(elsewhere(address));
    const longestWait = await waitBeside(page.session!, other.session!, saveBig(folder));
    return { growth, longestWait, freshMemory: timeOfFreshMemory() };
  } finally {
    await engine.close();
    close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/** What it takes the system to find memory for a long text, whoever asks for it (ms). */
function timeOfFreshMemory(): number {
  const start = performance.now();
  Buffer.allocUnsafeSlow(BIG).fill(1);
  return performance.now() - start;
}

/** Saves a picture and gets it back. */
const saveBig = (folder: string) => `EV2Client.invokeMethod
  .saveImg({ ...${JSON.stringify({ saveTo: folder, fileName: 'big' })}, data: 'A'.repeat(${BIG}) })
  .then(({ errMsg, data }) => {
    if (data.base64.length !== ${BIG}) throw new Error(errMsg);
  })`;

/** The client trusts the pages of the service alone: here the bench is the service. */
async function playService(folder: string, appHost: string): Promise<void> {
  const config = JSON.parse(await readFile(join(APP_ROOT, 'config/appConfig/runtime.json'), 'utf8'));
  const path = join(folder, 'runtime.json');
  writeFileSync(path, JSON.stringify({ ...config, appHost }));
  process.env.VELMORA_RUNTIME_CONFIG = path;
}

function usedMemory(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  return process.memoryUsage().heapUsed;
}
