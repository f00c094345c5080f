/**
 * Measures how long the main process is busy between the shell's "ready" and the request for the home page. The time
 * for which it waits for the network or the browser doesn't count.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startStandIn } from '../scripts/stand-in';
import type { Service } from '../service/server';
import { openClient } from './client';

export const LIMIT_MS = 150;

const START_COUNT = 9;
const HOME_PAGE = '/student/home';

type Sample = [time: number, busyMs: number];

/** The best of several starts, since other programs can only make one slower. */
export async function measureStartUp(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-start-up-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  try {
    // The first start doesn't count, because it fills the client's folders.
    await recordStart(service, folder);
    const busyTimesMs: number[] = [];
    for (let count = 0; count < START_COUNT; count++) {
      const samples = await recordStart(service, folder);
      busyTimesMs.push(samples.at(-1)![1] - samples[0]![1]);
    }
    return Math.min(...busyTimesMs);
  } finally {
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

/** Starts the client once. Returns the notes of `pulse.mjs` from "ready" to the request for the home page. */
async function recordStart(service: Service, folder: string): Promise<Sample[]> {
  const pulsePath = join(folder, 'pulse.json');
  service.requests.length = 0;
  const client = openClient(folder, {
    NODE_OPTIONS: `--import=${new URL('pulse.mjs', import.meta.url)}`,
    PULSE_FILE: pulsePath,
  });
  let readyTime = 0;
  client.process.on('message', message => {
    if ((message as { announced?: string }).announced === 'APP_READY') readyTime = Date.now();
  });
  await client.waitForAnnouncement('APP_INDEXED_LAUNCHED');
  await client.quit();
  const requestTime = service.requests.find(({ path }) => path === HOME_PAGE)!.at;
  const samples: Sample[] = JSON.parse(readFileSync(pulsePath, 'utf8'));
  // Includes the sample before "ready", because the work that this sets off begins in the same turn of the event loop.
  const firstIndex = samples.findLastIndex(([time]) => time <= readyTime);
  return samples.slice(firstIndex).filter(([time]) => time <= requestTime);
}
