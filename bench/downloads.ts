/**
 * What it costs to download, check and unpack a package of 500 MB: compared with curl, md5sum and unzip on the same files,
 * and for the student who uses the client meanwhile.
 */
import { spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, createWriteStream, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { ZipFile } from 'yazl';
import { startStandIn } from '../scripts/stand-in';
import { openClient } from './client';
import { measureInTurns, startServer } from './measuring';

/** `curl`, `unzip`: how many times as long as these programs it may take. `callMs`: the time for a page's call. */
export const LIMITS = { curl: 1.25, unzip: 1.25, callMs: 16 };

const ROUND_COUNT = 5;
const CALL_ROUND_COUNT = 2;
/**
 * The speed of a gigabit line, which is more than most families have. Loopback without a limit would take the
 * processor's time, and so disturb the calls that are measured.
 */
const BYTES_PER_MS = 125_000;
const PICTURE_COUNT = 400;
const SCRIPT_COUNT = 4000;
const SETTLE_MS = 5000;
const CALL_SCRIPT = `DacetClient.invokeMethodV3('getLocalData', { key: 'none' })`;

export async function measureDownloads() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-downloads-'));
  const pathOf = (name: string) => join(folder, name);
  const digest = await makePackage(pathOf('package.zip'));
  const { address, close } = await startServer(({ url }, response) => {
    response.setHeader('content-length', statSync(pathOf('package.zip')).size);
    const file = createReadStream(pathOf('package.zip'), { highWaterMark: 256 * 1024 });
    // A client may close the connection at any time.
    pipeline(file, url === '/throttled' ? throttleToGigabit : new PassThrough(), response).catch(() => {});
  });
  const service = await startStandIn(pathOf('runtime.json'));
  const client = openClient(folder);
  try {
    const home = await client.findPage('/student/home');
    await client.until(home.id, 'Boolean(globalThis.DacetClient)');
    await delay(SETTLE_MS);
    const resultFolder = pathOf('results');
    const createTasks = (url: string) => [
      // The client checks the digest, too. On a fast disk that takes longer than the download.
      () =>
        runProgram('sh', '-c', 'curl -s "$1" | tee "$0" | md5sum', join(resultFolder, 'by-curl.zip'), url),
      () => client.scene('download', url, resultFolder, digest),
      () => runProgram('unzip', '-qo', pathOf('package.zip'), '-d', join(resultFolder, 'by-unzip')),
      () => client.scene('unpack', pathOf('package.zip'), join(resultFolder, 'by-client')),
    ];
    const [curlMs, downloadMs, unzipMs, unpackMs] = await measureInTurns(
      ROUND_COUNT,
      ...createTasks(address).map(toMeasurement(resultFolder)),
    );
    const callTimes = [[], [], [], []] as number[][];
    for (let round = 0; round < CALL_ROUND_COUNT; round++) {
      for (const [index, task] of createTasks(`${address}/throttled`).entries()) {
        const whenStopped = client.run(home.id, CALL_UNTIL_STOPPED_SCRIPT);
        await task();
        await client.run(home.id, 'stopCalls = true');
        callTimes[index]!.push(...((await whenStopped) as number[]));
      }
    }
    const [besideCurlMs, besideDownloadMs, besideUnzipMs, besideUnpackMs] = callTimes.map(percentile99);
    return {
      downloadRatio: downloadMs! / curlMs!,
      unpackRatio: unpackMs! / unzipMs!,
      callMs: Math.max(besideDownloadMs!, besideUnpackMs!),
      callBesideOthersMs: Math.max(besideCurlMs!, besideUnzipMs!),
    };
  } finally {
    await client.quit();
    await service.close();
    close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function* throttleToGigabit(file: AsyncIterable<Buffer>) {
  const startTime = performance.now();
  let sentBytes = 0;
  for await (const chunk of file) {
    yield chunk;
    sentBytes += chunk.length;
    await delay(startTime + sentBytes / BYTES_PER_MS - performance.now());
  }
}

const percentile99 = (times: number[]): number =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.99)]!;

/** Makes one call after the other until it is told to stop, as a page in use does. Returns how long each has taken. */
const CALL_UNTIL_STOPPED_SCRIPT = `(async () => {
  globalThis.stopCalls = false;
  const times = [];
  while (!stopCalls) {
    const startTime = performance.now();
    await ${CALL_SCRIPT};
    times.push(performance.now() - startTime);
    await new Promise(resolve => setTimeout(resolve, 5));
  }
  return times;
})()`;

/** Writes a zip with pictures that can't be compressed further, and many small scripts. Returns its MD5 digest. */
async function makePackage(path: string): Promise<string> {
  const zip = new ZipFile();
  for (let n = 0; n < PICTURE_COUNT; n++)
    zip.addBuffer(randomBytes(2 ** 20), `images/${n}.png`, { compress: false });
  const words = Array.from({ length: 3000 }, () => randomBytes(3).toString('hex'));
  for (let n = 0; n < SCRIPT_COUNT; n++) {
    const text = Array.from({ length: 6000 }, () => words[Math.floor(Math.random() * words.length)]).join(
      ' ',
    );
    zip.addBuffer(Buffer.from(text), `scripts/${n % 50}/${n}.js`);
  }
  zip.end();
  await pipeline(zip.outputStream, createWriteStream(path));
  const hash = createHash('md5');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

async function runProgram(programName: string, ...args: string[]): Promise<void> {
  const [code] = await once(spawn(programName, args, { stdio: 'ignore' }), 'exit');
  if (code !== 0) throw new Error(`${programName} has failed (${code})`);
}

/** Measures the work from an empty folder on. */
const toMeasurement = (folder: string) => (task: () => Promise<unknown>) => async (): Promise<number> => {
  // Otherwise the disk would still be busy with files of the program before.
  await runProgram('sync');
  // `tee` empties its old file first, and so has memory at hand for the new one. Some virtual machines take a second to get
  // that much from their host. Without old files, all programs begin alike.
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  const startTime = performance.now();
  await task();
  return performance.now() - startTime;
};
