/** For tests: the download process from its source, since nothing is built there. */
import { type ForkOptions, fork } from 'node:child_process';
import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { afterAll } from 'vitest';
import { TaskWorker } from '../base/tools/task-worker';
import type { HeavyTasks } from './child';

// Loads nothing, but tells `vitest related` that the tests depend on this program, which runs in its own process.
import.meta.glob('./child.ts');

/** Bundles a program as for the client, because threads can't run its TypeScript source. */
export function bundle(source: string, outfile: string): string {
  const banner =
    "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);";
  buildSync({
    entryPoints: [source],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    banner: { js: banner },
  });
  return outfile;
}

export function createTestProcess(): TaskWorker<HeavyTasks> {
  const programPath = bundle('src/downloads/child.ts', join(tmpdir(), `downloads-${process.pid}.mjs`));
  afterAll(() => rmSync(programPath));
  // Its log would stand between the results of tests that have passed. Errors still appear.
  const options: ForkOptions = { execArgv: [], stdio: ['ignore', 'ignore', 'inherit', 'ipc'] };
  return new TaskWorker<HeavyTasks>(() => fork(programPath, options));
}
