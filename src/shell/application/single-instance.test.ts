import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { removeFolder } from '../../../test/support/remove-folder';
import { NumberedLock } from './instance-lock';
import { SingleInstance } from './single-instance';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-lock-'));
});
// The lock is held until this process ends.
afterEach(() => removeFolder(folder));

const isWindows = process.platform === 'win32';

/** Asks for the lock at the given time, says how that went, and stays. */
function startClient(startTime: string): ChildProcess {
  const script = `
    import { SingleInstance } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'single-instance.ts')))};
    const startTime = Number(process.argv[2]);
    while (Date.now() < startTime);
    process.stdout.write(new SingleInstance(process.argv[1]).acquire([]) ? 'won' : 'lost');
    setInterval(() => {}, 1000);`;
  return spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script, folder, startTime]);
}

const readAnswer = async (child: ChildProcess) => String((await once(child.stdout!, 'data'))[0]);

test('the first client is told of a second start once, however often that one asks for the lock', async () => {
  const first = new SingleInstance(folder);
  expect(first.acquire([])).toBe(true);
  expect(first.acquire([])).toBe(true);
  const secondStarts: string[][] = [];
  first.listen(args => secondStarts.push(args));

  const second = new SingleInstance(folder);
  for (let attempt = 0; attempt < 3; attempt++) {
    expect(second.acquire(['client', 'velmora://open?a=1 b'])).toBe(false);
  }
  await vi.waitFor(() => expect(secondStarts).toEqual([['client', 'velmora://open?a=1 b']]));
  first.stopListening();
});

test('a second start does not get the lock, even if it cannot pass on its arguments', () => {
  const logError = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(new SingleInstance(folder).acquire([])).toBe(true);
  const unwritableArgs = [1n] as unknown as string[];
  expect(new SingleInstance(folder).acquire(unwritableArgs)).toBe(false);
  expect(logError).toHaveBeenCalledOnce();
  logError.mockRestore();
});

test('a second start takes the place of a client that ends without having heard of it, but of no other', () => {
  const lock = { take: vi.fn(() => false) };
  const [unheardStart, heardStart] = [new SingleInstance(folder, lock), new SingleInstance(folder, lock)];
  expect(unheardStart.acquire([])).toBe(false);
  lock.take.mockReturnValueOnce(false).mockReturnValue(true);
  expect(unheardStart.takeOver()).toBe(true);
  expect(readdirSync(folder)).toEqual([]);

  lock.take.mockReturnValueOnce(false);
  expect(heardStart.acquire([])).toBe(false);
  for (const name of readdirSync(folder)) rmSync(join(folder, name));
  expect(heardStart.takeOver()).toBe(false);
});

/** A process that does nothing and has the lock. */
async function startHolder(): Promise<ChildProcess> {
  const child = startClient('0');
  expect(await readAnswer(child)).toBe('won');
  return child;
}

test('a lock whose process was killed is taken over', async () => {
  const child = await startHolder();
  expect(new SingleInstance(folder).acquire([])).toBe(false);
  child.kill('SIGKILL');
  await once(child, 'exit');
  expect(new SingleInstance(folder).acquire([])).toBe(true);
});

test('of many processes that start at the same moment one wins', async () => {
  if (!isWindows) writeFileSync(join(folder, 'lock-3'), JSON.stringify({ pid: 1, started: 'earlier' }));
  const startTime = String(Date.now() + 1200);
  const children = Array.from({ length: 6 }, () => startClient(startTime));
  const answers = await Promise.all(children.map(readAnswer));
  // The processes run until now, because a slow one would rightly take the lock over from a winner that has ended.
  for (const child of children) child.kill();
  expect(answers.toSorted()).toEqual(['lost', 'lost', 'lost', 'lost', 'lost', 'won']);
});

/** Windows closes a held file with its process; elsewhere the lock names the process. */
describe.skipIf(isWindows)('a numbered lock', () => {
  test('of a process whose number now belongs to another program is taken over', () => {
    expect(new NumberedLock(folder, { pid: process.pid, started: 'earlier' }).take()).toBe(true);
    expect(new NumberedLock(folder).take()).toBe(true);
    expect(readdirSync(folder)).toEqual(['lock-2']);
  });

  test('that is damaged does not keep the client from starting', () => {
    writeFileSync(join(folder, 'lock-7'), '{"pid":');
    expect(new NumberedLock(folder).take()).toBe(true);
    expect(existsSync(join(folder, 'lock-8'))).toBe(true);
  });
});
