/** For tests: the download process from its source, since nothing is built there. */
import { fork } from 'node:child_process';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildSync } from 'esbuild';
import { DownloadProcess } from './download-process';

/** Bundled as in the client: threads take no source. */
function programOf(source: string): string {
  const outfile = join(tmpdir(), `downloads-${process.pid}.mjs`);
  buildSync({
    entryPoints: [fileURLToPath(new URL(source, import.meta.url))],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
  });
  return outfile;
}

export function sourceProcess(): DownloadProcess {
  const program = programOf('./child.ts');
  return new DownloadProcess(() => fork(program, { execArgv: [], stdio: 'inherit' }));
}
