import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, relative, sep } from 'node:path';
import { type RegistryValues, readRegistryKeySync } from '../desktop/registry-export';
import type { FolderName } from '../types';

type UserFolder = 'desktop' | 'documents' | 'downloads';

export interface FolderFacts {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
  /** Where the user has moved this folder; undefined where it is in its usual place. */
  findMovedFolder(folder: UserFolder): string | undefined;
}

/** Reads the facts anew at each call, so that a folder that the user has just moved is found. */
export function findFolder(
  name: Exclude<FolderName, 'userData'>,
  facts: FolderFacts = readSystemFacts(),
): string {
  const { platform, env, home } = facts;
  switch (name) {
    case 'home':
      return home;
    case 'appData':
      if (platform === 'win32') return env.APPDATA || join(home, 'AppData', 'Roaming');
      if (platform === 'darwin') return join(home, 'Library', 'Application Support');
      return env.XDG_CONFIG_HOME || join(home, '.config');
    case 'desktop':
      return facts.findMovedFolder(name) ?? join(home, 'Desktop');
    case 'documents':
      return facts.findMovedFolder(name) ?? join(home, 'Documents');
    case 'downloads':
      return facts.findMovedFolder(name) ?? join(home, 'Downloads');
    case 'temp':
      return tmpdir();
    case 'exe':
      return process.execPath;
    case 'resources':
      return findResourcesFolder();
  }
}

/**
 * The folder of the engine's caches. On Linux and macOS it is in the system's folder for caches, under the same path as
 * the profile in the folder for settings. On Windows it is the profile, unless that is on a server: while the server is
 * silent, no page could load anything.
 */
export function findEngineCacheFolder(
  profileFolder: string,
  { platform, env, home } = readSystemFacts(),
): string {
  if (profileFolder.startsWith('\\\\'))
    return join(home, 'AppData/Local', basename(dirname(profileFolder)), basename(profileFolder));
  const [settingsFolder, cachesFolder] =
    platform === 'darwin'
      ? [join(home, 'Library', 'Application Support'), join(home, 'Library', 'Caches')]
      : [env.XDG_CONFIG_HOME || join(home, '.config'), env.XDG_CACHE_HOME || join(home, '.cache')];
  const isInSettings = platform !== 'win32' && profileFolder.startsWith(settingsFolder + sep);
  return isInSettings ? join(cachesFolder, relative(settingsFolder, profileFolder)) : profileFolder;
}

/** The folder beside the packaged program; in a development start that of the started script. */
function findResourcesFolder(): string {
  const packagedFolder = join(dirname(process.execPath), 'resources');
  return existsSync(packagedFolder) ? packagedFolder : dirname(process.argv[1] ?? process.execPath);
}

function readSystemFacts(): FolderFacts {
  const { env, platform } = process;
  const home = homedir();
  const findMovedFolder = (folder: UserFolder) =>
    platform === 'win32'
      ? readWindowsFolder(folder, env)
      : platform === 'linux'
        ? readLinuxFolder(folder, home, env)
        : undefined;
  return { platform, env, home, findMovedFolder };
}

const XDG_VARIABLES = {
  desktop: 'XDG_DESKTOP_DIR',
  documents: 'XDG_DOCUMENTS_DIR',
  downloads: 'XDG_DOWNLOAD_DIR',
};

function readLinuxFolder(folder: UserFolder, home: string, env: NodeJS.ProcessEnv): string | undefined {
  const path = join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
  return existsSync(path)
    ? readUserFolder(readFileSync(path, 'utf8'), XDG_VARIABLES[folder], home)
    : undefined;
}

/** Lines read: XDG_DESKTOP_DIR="$HOME/Schreibtisch" */
export function readUserFolder(text: string, variable: string, home: string): string | undefined {
  const value = new RegExp(`^${variable}="(.+)"$`, 'm').exec(text)?.[1];
  return value?.replace(/^\$HOME(?=\/|$)/, () => home);
}

const WINDOWS_VALUE_NAMES = {
  desktop: 'desktop',
  documents: 'personal',
  downloads: '{374de290-123f-4565-9164-39c4925e467b}',
};
const SHELL_FOLDERS_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
/** Reading the folders starts a process, and mostly several of them are needed in a row. */
const CACHE_MAX_AGE_MS = 5000;
let cache: { values: RegistryValues; readAt: number } | undefined;

function readWindowsFolder(folder: UserFolder, env: NodeJS.ProcessEnv): string | undefined {
  const now = performance.now();
  if (!cache || now - cache.readAt > CACHE_MAX_AGE_MS)
    cache = { values: readRegistryKeySync(SHELL_FOLDERS_KEY), readAt: now };
  const value = cache.values.get(WINDOWS_VALUE_NAMES[folder]);
  return value?.replace(/%([^%]+)%/g, (whole, name: string) => env[name] ?? whole);
}
