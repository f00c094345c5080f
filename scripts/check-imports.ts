/**
 * Holds the code to the layers of ARCHITECTURE.md, lowest first: a folder imports only from folders before it in this list.
 * Pages run elsewhere than the main process, so they see only what is made for pages.
 */
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const LAYERS = [
  'src/vocabulary',
  'src/shell/tools',
  'src/shell/types',
  'src/shell/page',
  'src/shell/engine',
  'src/shell/desktop',
  'src/shell/messages',
  'src/shell/network',
  'src/shell/in-page',
  'src/shell/pages',
  'src/shell/windows',
  'src/shell/application',
  // The files directly in this folder: they build the shell of the parts above, and hold the client's one shell.
  'src/shell',
  'src/config',
  'src/base',
  'src/bridge/page',
  'src/bridge/scripts',
  'src/settings',
  'src/monitoring',
  'src/signalling',
  'src/downloads',
  'src/network',
  'src/courseware',
  'src/windows',
  'src/containers',
  'src/home',
  'src/classroom/courseware',
  'src/classroom/rooms',
  'src/classroom/ahead',
  'src/classroom/containers',
  'src/classroom/lecture',
  'src/classroom/entry',
  // The files directly in this folder, which join the parts above.
  'src/classroom',
  'src/update',
  'src/devtools',
  'src/bridge/main',
  'app',
];

/** Everything else that ships, with what it may import: outside the main process little of the client is there. */
const ALLOWED_OUTSIDE_MAIN_PROCESS: Readonly<Record<string, readonly string[]>> = {
  // `artwork`, because animations are drawn while pages are built.
  pages: ['pages', 'sdk', 'src/vocabulary', 'src/config/pages', 'src/bridge/page', 'artwork'],
  // `src/bridge/page/api` holds only the types of the host objects, so none of the client's code gets into the SDKs.
  sdk: ['sdk', 'src/vocabulary', 'src/bridge/page/api'],
};

/** Folders that all pages may import. Each of them may import only those before it. Pages can't import each other. */
const SHARED_BY_PAGES = ['pages/kit', 'pages/downloads', 'pages/room', 'pages/overlays/kit'];
/** Exceptions: an older page may import the newer page that replaced it, because it reuses that page's parts. */
const REPLACEMENTS: Readonly<Record<string, string>> = {
  'pages/older-launch': 'pages/launch',
  'pages/older-update': 'pages/update',
};

const root = fileURLToPath(new URL('..', import.meta.url));
const files = (
  await Promise.all(['src', 'app', ...Object.keys(ALLOWED_OUTSIDE_MAIN_PROCESS)].map(findSourceFiles))
).flat();
const faults = (await Promise.all(files.map(findFaults))).flat();

console.log(
  faults.length === 0
    ? `Imports of ${files.length} files point the right way.`
    : `${faults.join('\n')}\nscripts/check-imports.ts lists what each folder may import.`,
);
process.exitCode = faults.length === 0 ? 0 : 1;

async function findSourceFiles(folder: string): Promise<string[]> {
  const paths = await readdir(join(root, folder), { recursive: true }).catch(() => []);
  return paths
    .filter(path => /\.(ts|vue)$/.test(path) && !path.endsWith('.test.ts'))
    .map(path => toSlashes(join(folder, path)));
}

async function findFaults(file: string): Promise<string[]> {
  const text = await readFile(join(root, file), 'utf8');
  const imports = [...text.matchAll(/(?:from|import)\s*\(?\s*'(\.[^']*)'/g)].map(match => match[1]!);
  return imports
    .map(importPath => toSlashes(relative(root, resolve(root, dirname(file), importPath))))
    .filter(importedPath => !mayImport(file, importedPath))
    .map(importedPath => `${file} may not import ${importedPath}`);
}

function mayImport(file: string, importedPath: string): boolean {
  const allowedFolders = ALLOWED_OUTSIDE_MAIN_PROCESS[file.split('/', 1)[0]!];
  if (allowedFolders)
    return allowedFolders.some(folder => isBelow(importedPath, folder)) && mayPageImport(file, importedPath);
  return layerOf(importedPath) <= layerOf(file.replace(/\.ts$/, ''));
}

function mayPageImport(file: string, importedPath: string): boolean {
  const pageFolder = pageFolderOf(file);
  const index = SHARED_BY_PAGES.indexOf(pageFolder);
  const sharedFolders = index < 0 ? SHARED_BY_PAGES : SHARED_BY_PAGES.slice(0, index);
  const allowedFolders = [pageFolder, REPLACEMENTS[pageFolder] ?? pageFolder, ...sharedFolders];
  return !isBelow(importedPath, 'pages') || allowedFolders.some(folder => isBelow(importedPath, folder));
}

/** The folder of the page that a file belongs to. Below `pages/overlays`, each kind of room has a page of its own. */
function pageFolderOf(file: string): string {
  return /^pages\/(overlays\/)?[^/]+/.exec(file)?.[0] ?? file;
}

/** A file outside the list (pages, service, tests) may not be imported at all. */
function layerOf(path: string): number {
  const index = LAYERS.findIndex(folder => isBelow(path, folder));
  return index < 0 ? LAYERS.length : index;
}

function isBelow(path: string, folder: string): boolean {
  return `${path}/`.startsWith(`${folder}/`);
}

function toSlashes(path: string): string {
  return path.replaceAll(sep, '/');
}
