import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { WindowsMemory } from './windows-memory';

/** Answers two questions, then ends. */
const POWERSHELL = `#!/bin/sh
for question in 1 2; do read -r line; echo "$question 2048 4096 1024"; echo end; done`;

test.skipIf(process.platform === 'win32')(
  'each memory request gets its own answer, and an empty one if PowerShell ends or is missing',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'powershell-'));
    const path = process.env.PATH;
    const memory = new WindowsMemory();
    expect(await memory.read([1])).toEqual(new Map());

    await writeFile(join(folder, 'powershell'), POWERSHELL);
    await chmod(join(folder, 'powershell'), 0o755);
    process.env.PATH = folder + delimiter + path;
    const answers = await Promise.all([1, 2, 3].map(pid => memory.read([pid])));
    expect(answers.map(answer => [...answer.keys()])).toEqual([[1], [2], []]);
    expect(answers[0]?.get(1)).toEqual({ workingSet: 2, peakWorkingSet: 4, privateBytes: 1 });
    expect((await memory.read([1])).size).toBe(1);

    process.env.PATH = path;
    await rm(folder, { recursive: true });
  },
);
