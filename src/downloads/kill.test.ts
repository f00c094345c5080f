import { spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PATIENCE } from '../../driver/patience';
import { createZip } from '../../scripts/zip';
import { addPackageFile, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { waitForLine } from '../../test/support/wait-for-line';
import { bundle } from './testing';

// Loads nothing, but tells `vitest related` that this test depends on the program, which runs in its own process.
import.meta.glob('../../test/support/busy-packages.ts');

const ROUNDS = Number(process.env.KILL_ROUNDS ?? 6);
const FILE_COUNT = 60;
const FILE_SIZE = 20_000;

const service = new Service([peer]);
const root = mkdtempSync(join(tmpdir(), 'velmora-kill-packages-'));
const folder = join(root, 'lessons');

beforeAll(async () => {
  await service.start();
  mkdirSync(folder);
  cpSync('config', join(root, 'config'), { recursive: true });
  bundle('src/downloads/child.ts', join(root, 'child/downloads.js'));
  bundle('test/support/busy-packages.ts', join(root, 'busy.mjs'));
});
afterAll(async () => {
  await service.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

test('a killed client leaves whole packages and zips, or none', {
  timeout: (20_000 + ROUNDS * 5000) * PATIENCE,
}, async () => {
  const entries = Array.from({ length: FILE_COUNT }, (_, index) => [
    `${index % 7}/${index}.bin`,
    randomBytes(FILE_SIZE),
  ]);
  const { path, digest } = addPackageFile('big.zip', await createZip(Object.fromEntries(entries)));
  setFaults({ 'big.zip': { speed: 10_000_000 } });
  let wholePackageCount = 0;
  for (let round = 0; round < ROUNDS; round++) {
    const client = spawn(process.execPath, [join(root, 'busy.mjs'), service.origin + path, digest, folder], {
      env: { ...process.env, VELMORA_APP_ROOT: root },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const whenEnded = once(client, 'exit');
    const isLast = round === ROUNDS - 1;
    await waitForLine(client.stdout, isLast ? 'whole' : 'ready');
    if (!isLast) await sleep(Math.random() * 700);
    client.kill('SIGKILL');
    expect((await whenEnded)[1]).toBe('SIGKILL');

    const packageFolder = join(folder, 'package');
    if (existsSync(packageFolder)) {
      wholePackageCount += 1;
      const files = readdirSync(packageFolder, { recursive: true, withFileTypes: true }).filter(entry =>
        entry.isFile(),
      );
      expect(files).toHaveLength(FILE_COUNT);
      for (const { parentPath, name } of files)
        expect(readFileSync(join(parentPath, name))).toHaveLength(FILE_SIZE);
    }
    const zipPath = join(folder, `${digest}.zip`);
    if (existsSync(zipPath))
      expect(createHash('md5').update(readFileSync(zipPath)).digest('hex')).toBe(digest);
  }
  expect(wholePackageCount).toBeGreaterThan(0);
});
