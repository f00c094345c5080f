/**
 * What the main process itself does between the shell's ready and the home page's request. Waiting, for the network or
 * the browser, is no work.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DrivenClient } from '../driver/client';
import { startStandIn } from '../scripts/stand-in';
import type { Service } from '../service/server';
import { openClient } from './client';

/** Milliseconds; megabytes. */
export const LIMITS = { work: 150, block: 20, memory: 120 };

const STARTS = 9;
const HOME_PAGE = '/student/home';
/** After it the work of a start has ended, and its garbage has been collected. */
const REST_MS = 15_000;

type Beat = [at: number, busy: number];

/** The best of several starts, since other programs only add. */
export async function measureStartUp(): Promise<{ work: number; block: number; memory: number }> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-start-up-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  try {
    // The first start of all fills its folders.
    const memory = await restOf(openClient(folder));
    const work: number[] = [];
    const blocks: number[] = [];
    for (let count = 0; count < STARTS; count++) {
      const beats = await start(service, folder);
      const turns = beats.slice(1).map(([, busy], at) => busy - beats[at]![1]);
      work.push(turns.reduce((sum, turn) => sum + turn, 0));
      blocks.push(Math.max(...turns));
    }
    return { work: Math.min(...work), block: Math.min(...blocks), memory };
  } finally {
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

/** Megabytes of the main process when nothing happens. */
async function restOf(client: DrivenClient): Promise<number> {
  await client.announced('APP_INDEXED_LAUNCHED');
  await new Promise(resolve => setTimeout(resolve, REST_MS));
  const kilobytes = execFileSync('ps', ['-o', 'rss=', '-p', String(client.process.pid)]);
  await client.quit();
  return Number(kilobytes) / 1024;
}

/** The client's pulse from ready to the request. */
async function start(service: Service, folder: string): Promise<Beat[]> {
  const pulse = join(folder, 'pulse.json');
  service.requests.length = 0;
  const client = openClient(folder, {
    NODE_OPTIONS: `--import=${new URL('pulse.mjs', import.meta.url)}`,
    PULSE_FILE: pulse,
  });
  let ready = 0;
  client.process.on('message', message => {
    if ((message as { announced?: string }).announced === 'APP_READY') ready = Date.now();
  });
  await client.announced('APP_INDEXED_LAUNCHED');
  await client.quit();
  const asked = service.requests.find(({ path }) => path === HOME_PAGE)!.at;
  const beats: Beat[] = JSON.parse(readFileSync(pulse, 'utf8'));
  // The beat before ready too: what ready sets off begins in the same turn.
  const first = beats.findLastIndex(([at]) => at <= ready);
  return beats.slice(first).filter(([at]) => at <= asked);
}
