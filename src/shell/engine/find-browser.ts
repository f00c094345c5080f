import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { basename, delimiter, dirname, join } from 'node:path';

const PROGRAM_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
];

/** Earlier browsers add the student's cookies to requests from which the client has taken them. */
const OLDEST_VERSION = 147;
/** The newest version with which the smoke test has passed. */
export const TRIED_VERSION = 156;
const VERSION_PATTERN = /\d+\.\d+\.\d+\.\d+/;

/** Whether the client can't use a browser of this version, such as "156.0.8078.159". */
export const isTooOld = (version: string): boolean => Number.parseInt(version, 10) < OLDEST_VERSION;

/** Whether the client has never been tried with a browser of this version. */
export const isUntried = (version: string): boolean => Number.parseInt(version, 10) > TRIED_VERSION;

/** Finds the version in a text; "" if there is none. */
export const versionIn = (text: string): string => VERSION_PATTERN.exec(text)?.[0] ?? '';

/** On Windows a folder beside the program is named by the version; "" if there is none. An older one may lie there, too. */
export const versionBeside = (browserPath: string): string =>
  readdirSync(dirname(browserPath))
    .map(versionIn)
    .sort(new Intl.Collator('en', { numeric: true }).compare)
    .at(-1) ?? '';

/**
 * Path of the program of a Chromium-family browser, or nothing. `VELMORA_BROWSER` names one outright. A browser that was
 * installed with the client, in a folder beside its program, comes before all others. On Windows an old browser is passed
 * over for the next one, such as Edge, which Windows keeps up to date.
 */
export function findBrowser(
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
  clientPath = process.execPath,
): string | undefined {
  if (env.VELMORA_BROWSER) return env.VELMORA_BROWSER;
  const ownBrowserPath = join(dirname(clientPath), 'browser', platform === 'win32' ? 'chrome.exe' : 'chrome');
  // On Windows the path often has folders into which every user of the computer can write. On macOS it has at most a
  // Chromium from Homebrew, which can't play films of lessons.
  const candidatesOnPath = platform === 'linux' ? listCandidatesOnPath(env) : [];
  const browserPaths = [ownBrowserPath, ...candidatesOnPath, ...listUsualCandidates(env, platform)].filter(
    isReadableFile,
  );
  if (platform !== 'win32') return browserPaths.find(path => !isSnap(path));
  return browserPaths.find(path => !isTooOld(versionBeside(path))) ?? browserPaths[0];
}

/** A folder on the path can have the name of a browser, too. */
function isReadableFile(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** Ubuntu has Chromium as a snap. That may use no hidden folder, such as the one for the client's data. */
function isSnap(browserPath: string): boolean {
  const realPath = realpathSync(browserPath);
  return (
    basename(realPath) === 'snap' ||
    (startsWithHashBang(realPath) && readFileSync(realPath, 'utf8').includes('/snap/bin/'))
  );
}

function listCandidatesOnPath(env: NodeJS.ProcessEnv): string[] {
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  return PROGRAM_NAMES.flatMap(name => folders.map(folder => join(folder, name)));
}

function listUsualCandidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    return ['Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Chromium'].flatMap(name =>
      [env.HOME, ''].map(folder => `${folder}/Applications/${name}.app/Contents/MacOS/${name}`),
    );
  }
  if (platform !== 'win32') return ['/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge'];
  const roots = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter(
    root => root !== undefined,
  );
  const relativePaths = [
    'Chromium/Application/chrome.exe',
    'Google/Chrome/Application/chrome.exe',
    'Microsoft/Edge/Application/msedge.exe',
  ];
  return relativePaths.flatMap(path => roots.map(root => join(root, path)));
}

/**
 * The browser's binary. Linux packages start it through a shell script, which costs 50 ms; where the binary behind
 * the script is known, it is run directly. A script that `VELMORA_BROWSER` names is kept, since it was chosen for
 * what it does.
 */
export function findBrowserBinary(browserPath: string, env = process.env): string {
  if (browserPath === env.VELMORA_BROWSER) return browserPath;
  const realPath = realpathSync(browserPath);
  const isScript = startsWithHashBang(realPath);
  if (!isScript) return realPath;
  const candidates = [
    '/usr/lib/chromium/chromium',
    join(dirname(realPath), 'chrome'),
    '/opt/google/chrome/chrome',
  ];
  return candidates.find(existsSync) ?? realPath;
}

function startsWithHashBang(path: string): boolean {
  const descriptor = openSync(path, 'r');
  const firstBytes = Buffer.alloc(2);
  readSync(descriptor, firstBytes);
  closeSync(descriptor);
  return firstBytes.toString('latin1') === '#!';
}
