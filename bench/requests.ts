/** Compares the requests of a page of the service with those of the same page in a bare browser. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startStandIn } from '../scripts/stand-in';
import { startPlainBrowser } from '../test/support/plain-browser';
import { openClient } from './client';
import { measureInTurns } from './measuring';

/**
 * The client decides about each request before it leaves, and about the answers of calls. A bare browser whose requests are
 * paused and let go at once needs 1.5 times as long for the files, and 1.4 ms more for a call.
 */
export const LIMITS = { files: 2.5, callMs: 5 };

const ROUND_COUNT = 9;
const FILE_COUNT = 300;
const CALL_COUNT = 60;

/** Defines both measurements in a page. They request an empty file, so that nothing but the request takes time. */
const MEASURING_SCRIPT = `{
  const createAddress = () => '/packages/empty?' + Math.random();
  const measure = async work => {
    const startTime = performance.now();
    await work();
    return performance.now() - startTime;
  };
  const load = () => new Promise(resolve => {
    const picture = new Image();
    picture.onload = picture.onerror = resolve;
    picture.src = createAddress();
  });
  globalThis.measureFiles = () => measure(() => Promise.all(Array.from({ length: ${FILE_COUNT} }, load)));
  globalThis.measureCalls = () => measure(async () => {
    for (let count = 0; count < ${CALL_COUNT}; count++) await (await fetch(createAddress())).text();
  });
}`;

/** Milliseconds for all files at once, and for one call. */
export async function measureRequests() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-requests-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    const { id } = await client.findPage('/student/home');
    await client.until(id, `document.readyState === 'complete'`);
    await client.run(id, MEASURING_SCRIPT);
    await using browser = await startPlainBrowser();
    const page = await browser.open(`${service.origin}/packages/empty`);
    await page.run(MEASURING_SCRIPT);
    const callInClient = async (functionName: string) =>
      (await client.run(id, `${functionName}()`)) as number;
    const callInBrowser = (functionName: string) => page.run<number>(`${functionName}()`);
    const [files, filesInBrowser, calls, callsInBrowser] = await measureInTurns(
      ROUND_COUNT,
      () => callInClient('measureFiles'),
      () => callInBrowser('measureFiles'),
      () => callInClient('measureCalls'),
      () => callInBrowser('measureCalls'),
    );
    return {
      inClient: { files: files!, call: calls! / CALL_COUNT },
      inBrowser: { files: filesInBrowser!, call: callsInBrowser! / CALL_COUNT },
    };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}
