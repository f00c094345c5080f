import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PATIENCE } from '../../../driver/patience';
import { decompress } from './archives';

// Loads nothing, but tells `vitest related` that this test depends on the program, which runs in its own process.
import.meta.glob('../../../test/support/busy-writer.ts');

const ROUND_COUNT = Number(process.env.KILL_ROUNDS ?? 6);
const folder = mkdtempSync(join(tmpdir(), 'velmora-kill-'));
const writerPath = join(folder, 'busy-writer.mjs');

beforeAll(async () => {
  const sourcePath = fileURLToPath(new URL('../../../test/support/busy-writer.ts', import.meta.url));
  const banner =
    "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);";
  await build({
    entryPoints: [sourcePath],
    outfile: writerPath,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    banner: { js: banner },
    logLevel: 'error',
  });
  mkdirSync(join(folder, 'tree'));
  for (let fileNumber = 0; fileNumber < 20; fileNumber++) {
    writeFileSync(join(folder, 'tree', `${fileNumber}.txt`), `${fileNumber}`.repeat(20_000));
  }
});
afterAll(() => rmSync(folder, { recursive: true }));

async function runAndKill(): Promise<void> {
  const child = spawn(process.execPath, [writerPath, folder], {
    env: { ...process.env, VELMORA_APP_ROOT: process.cwd() },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const whenEnded = once(child, 'exit');
  await Promise.race([once(child.stdout, 'data'), whenEnded]);
  await sleep(Math.random() * 300);
  child.kill('SIGKILL');
  expect((await whenEnded)[1]).toBe('SIGKILL');
}

test('a killed client leaves store, log and archive whole', {
  timeout: (20_000 + ROUND_COUNT * 3000) * PATIENCE,
}, async () => {
  let lastCounter = 0;
  for (let round = 0; round < ROUND_COUNT; round++) {
    await runAndKill();

    if (existsSync(join(folder, 'config.json'))) {
      const { counter, text } = JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8'));
      expect(counter).toBeGreaterThanOrEqual(lastCounter);
      expect([50_000 + (counter % 50_000), 50_000 + ((counter - 1) % 50_000)]).toContain(text.length);
      lastCounter = counter;
    }
    expect(existsSync(join(folder, 'config.json.corrupt'))).toBe(false);
    expect(readFileSync(join(folder, 'run.log'), 'utf8')).toMatch(/^(\d+\n)+$/);
    if (existsSync(join(folder, 'tree.zip'))) {
      await decompress(join(folder, 'tree.zip'), join(folder, 'unpacked'));
      expect(readFileSync(join(folder, 'unpacked/tree/19.txt'), 'utf8')).toBe('19'.repeat(20_000));
    }
  }
  expect(lastCounter).toBeGreaterThan(0);
});
