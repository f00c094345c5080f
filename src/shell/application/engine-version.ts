import { execFileSync } from 'node:child_process';
import { findBrowser, findBrowserBinary, versionBeside, versionIn } from '../engine/find-browser';

let version: string | undefined;

/**
 * The version of the browser that will be started; "" when there is none. Read only once, because that starts a process.
 */
export function readEngineVersion(): string {
  version ??= readVersion();
  return version;
}

/** Takes the version from the running browser, which reports it as "Chrome/156.0.8078.159" without another process. */
export function noteEngineVersion(product: string): void {
  version = versionIn(product) || version;
}

function readVersion(): string {
  const browserPath = findBrowser();
  if (!browserPath) return '';
  try {
    // On Windows the program doesn't print its version.
    if (process.platform === 'win32') return versionBeside(browserPath);
    const output = execFileSync(findBrowserBinary(browserPath), ['--version'], {
      encoding: 'utf8',
      timeout: 5000,
    });
    return versionIn(output);
  } catch {
    return '';
  }
}
