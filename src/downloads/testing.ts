/** For tests: the download process from its source, since nothing is built there. */
import { fork } from 'node:child_process';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { DownloadProcess } from './download-process';

/** Bundled as in the client: threads take no source. */
export function bundle(source: string, outfile: string): string {
  const banner =
    "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);";
  buildSync({
    entryPoints: [source],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    banner: { js: banner },
  });
  return outfile;
}

export function sourceProcess(): DownloadProcess {
  const program = bundle('src/downloads/child.ts', join(tmpdir(), `downloads-${process.pid}.mjs`));
  return new DownloadProcess(() => fork(program, { execArgv: [], stdio: 'inherit' }));
}
