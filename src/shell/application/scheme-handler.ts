import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { findSystemProgram } from '../desktop/programs';
import { readRegistryKeySync } from '../desktop/registry-export';

/**
 * Has the desktop open addresses of the scheme with this client. Called at every start, so it writes nothing if the entry
 * is there already. On macOS the program's bundle declares its schemes.
 */
export function registerSchemeHandler(scheme: string, appName: string, command: readonly string[]): boolean {
  if (!/^[a-z][a-z0-9+.-]*$/i.test(scheme)) return false;
  try {
    if (process.platform === 'linux') return registerOnLinux(scheme, appName, command);
    if (process.platform === 'win32') return registerOnWindows(scheme, command);
  } catch (error) {
    console.warn(`the desktop did not take the client as handler of "${scheme}":`, String(error));
  }
  return false;
}

function registerOnLinux(scheme: string, appName: string, command: readonly string[]): boolean {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');
  const fileName = `${appName}-${scheme}.desktop`;
  const entry = createDesktopEntry(scheme, appName, command);
  const path = join(folder, fileName);
  if (existsSync(path) && readFileSync(path, 'utf8') === entry) return true;
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, entry);
  try {
    const args = ['default', fileName, `x-scheme-handler/${scheme}`];
    execFileSync('xdg-mime', args, { stdio: 'ignore', timeout: 3000 });
  } catch (error) {
    // The next start tries again.
    rmSync(path);
    throw error;
  }
  return true;
}

export function createDesktopEntry(scheme: string, appName: string, command: readonly string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${appName}`,
    `Exec=${command.map(quote).join(' ')} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    '',
  ].join('\n');
}

/**
 * Quoting rules of desktop entries: a backslash is written twice for the file and once more for the argument. A plain path
 * has no quotes, because on light desktops, such as LXDE, `xdg-open` takes them for a part of the program's name.
 */
const quote = (part: string): string =>
  /^[\p{L}\p{N}/._-]+$/u.test(part)
    ? part
    : `"${part
        .replace(/["`$\\]/g, '\\$&')
        .replaceAll('\\', '\\\\')
        .replaceAll('%', '%%')}"`;

function registerOnWindows(scheme: string, command: readonly string[]): boolean {
  const schemeKey = `HKCU\\Software\\Classes\\${scheme}`;
  const openCommand = `${[...command].map(part => `"${part}"`).join(' ')} "%1"`;
  if (readRegistryKeySync(`${schemeKey}\\shell\\open\\command`).get('') === openCommand) return true;
  const addEntry = (key: string, ...value: string[]) =>
    execFileSync(findSystemProgram('reg'), ['add', key, '/f', ...value], {
      stdio: 'ignore',
      windowsHide: true,
    });
  addEntry(schemeKey, '/ve', '/d', `URL:${scheme}`);
  addEntry(schemeKey, '/v', 'URL Protocol', '/d', '');
  addEntry(`${schemeKey}\\shell\\open\\command`, '/ve', '/d', openCommand);
  return true;
}
