import { execFileSync } from 'node:child_process';
import { browserBinary, findBrowser, versionBeside, versionIn } from '../engine/find-browser';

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
  known = versionIn(product) || known;
}

function readVersion(): string {
  const program = findBrowser();
  if (!program) return '';
  try {
    // On Windows the program doesn't tell.
    if (process.platform === 'win32') return versionBeside(program);
    const output = execFileSync(browserBinary(program), ['--version'], { encoding: 'utf8', timeout: 5000 });
    return versionIn(output);
  } catch {
    return '';
  }
}
