import { spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PATIENCE } from '../../driver/patience';
import { zipOf } from '../../scripts/zip';
import { addPackageFile, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { waitForLine } from '../../test/support/wait-for-line';
import { bundle } from './testing';

// Loads nothing. By this, `vitest related` finds this file, which only starts that program.
import.meta.glob('../../test/support/busy-packages.ts');

const ROUNDS = Number(process.env.KILL_ROUNDS ?? 6);
const FILES = 60;
const SIZE = 20_000;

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
  const names = Array.from({ length: FILES }, (_, index) => [`${index % 7}/${index}.bin`, randomBytes(SIZE)]);
  const { path, digest } = addPackageFile('big.zip', await zipOf(Object.fromEntries(names)));
  setFaults({ 'big.zip': { speed: 10_000_000 } });
  let wholePackages = 0;
  for (let round = 0; round < ROUNDS; round++) {
    const client = spawn(process.execPath, [join(root, 'busy.mjs'), service.origin + path, digest, folder], {
      env: { ...process.env, VELMORA_APP_ROOT: root },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const ended = once(client, 'exit');
    const isLast = round === ROUNDS - 1;
    await waitForLine(client.stdout, isLast ? 'whole' : 'ready');
    if (!isLast) await sleep(Math.random() * 700);
    client.kill('SIGKILL');
    expect((await ended)[1]).toBe('SIGKILL');

    const target = join(folder, 'package');
    if (existsSync(target)) {
      wholePackages += 1;
      const files = readdirSync(target, { recursive: true, withFileTypes: true }).filter(entry =>
        entry.isFile(),
      );
      expect(files).toHaveLength(FILES);
      for (const { parentPath, name } of files)
        expect(readFileSync(join(parentPath, name))).toHaveLength(SIZE);
    }
    const zip = join(folder, `${digest}.zip`);
    if (existsSync(zip)) expect(createHash('md5').update(readFileSync(zip)).digest('hex')).toBe(digest);
  }
  expect(wholePackages).toBeGreaterThan(0);
});
