import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync as removeAtOnce, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { rename, renameSync, rm, rmSync } from './held-files';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-held-'));
});
afterEach(() => removeAtOnce(folder, { recursive: true, force: true }));

/** A scanner that has the file to itself for half a second. */
async function startScanner(path: string): Promise<ChildProcess> {
  writeFileSync(path, 'new');
  const script = `
    const { constants, openSync } = require('node:fs');
    openSync(process.argv[1], constants.O_RDWR | 0x10000000);
    console.log('open');
    setTimeout(() => {}, 500);`;
  const scanner = spawn(process.execPath, ['-e', script, path], { stdio: ['ignore', 'pipe', 'inherit'] });
  await once(scanner.stdout!, 'data');
  return scanner;
}

// Only Windows lets a program keep a file to itself.
describe.runIf(process.platform === 'win32')('while a scanner holds a new file', () => {
  test.each([
    ['renamed', (path: string) => rename(path, `${path}.moved`)],
    ['renamed synchronously', (path: string) => renameSync(path, `${path}.moved`)],
    ['removed', (path: string) => rm(path)],
    ['removed synchronously', (path: string) => rmSync(path)],
  ])('it is %s as soon as the scanner releases it', async (_, act) => {
    const path = join(folder, 'lesson.json');
    await startScanner(path);
    await act(path);
    expect(existsSync(path)).toBe(false);
  });
});

test('renaming a missing file fails at once, without further attempts', async () => {
  const startTime = Date.now();
  await expect(rename(join(folder, 'nothing'), join(folder, 'else'))).rejects.toThrow('ENOENT');
  expect(Date.now() - startTime).toBeLessThan(1000);
});
