import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { browserBinary, findBrowser } from '../engine/find-browser';

const VERSION = /\d+\.\d+\.\d+\.\d+/;
let known: string | undefined;

/**
 * The version of the browser that will be started; "" when there is none. Asked once, since it costs a short process.
 */
export function engineVersion(): string {
  known ??= readVersion();
  return known;
}

/** Takes the version from the running browser, which reports it as "Chrome/156.0.8078.159" without another process. */
export function noteEngineVersion(product: string): void {
  known = VERSION.exec(product)?.[0] ?? known;
}

function readVersion(): string {
  const program = findBrowser();
  if (!program) return '';
  try {
    // On Windows the program doesn't tell; a folder beside it is named by the version.
    if (process.platform === 'win32')
      return readdirSync(dirname(program)).find(name => VERSION.test(name)) ?? '';
    const output = execFileSync(browserBinary(program), ['--version'], { encoding: 'utf8', timeout: 5000 });
    return VERSION.exec(output)?.[0] ?? '';
  } catch {
    return '';
  }
}
