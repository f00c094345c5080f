/**
 * Holds the code to the order of ARCHITECTURE.md: a folder imports only from folders before it in this list.
 */
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const ORDER = [
  'src/vocabulary',
  'src/shell',
  'src/config',
  'src/base',
  'src/bridge/page',
  'src/bridge/scripts',
  'src/settings',
  'src/monitoring',
  'src/network',
  'src/windows',
  'src/containers',
  'src/downloads',
  'src/courseware',
  'src/home',
  'src/signalling',
  'src/classroom',
  'src/update',
  'src/devtools',
  'src/bridge/main',
  'app',
];

const root = fileURLToPath(new URL('..', import.meta.url));
const files = (await Promise.all(['src', 'app'].map(sourceFiles))).flat();
const faults = (await Promise.all(files.map(faultsOf))).flat();

console.log(
  faults.length === 0 ? `Imports of ${files.length} files point the right way.` : faults.join('\n'),
);
process.exitCode = faults.length === 0 ? 0 : 1;

async function sourceFiles(folder: string): Promise<string[]> {
  const all = await readdir(join(root, folder), { recursive: true });
  return all
    .filter(path => /\.(ts|vue)$/.test(path) && !path.endsWith('.test.ts'))
    .map(path => join(folder, path));
}

async function faultsOf(file: string): Promise<string[]> {
  const text = await readFile(join(root, file), 'utf8');
  const imports = [...text.matchAll(/(?:from|import)\s*\(?\s*'(\.[^']*)'/g)].map(match => match[1]!);
  return imports
    .map(name => relative(root, resolve(root, dirname(file), name)))
    .filter(target => rank(target) > rank(file))
    .map(target => `${file} imports ${target}, which lies above it`);
}

/** A file outside the list (pages, service, tests) may not be imported at all. */
function rank(path: string): number {
  const place = ORDER.findIndex(folder => `${path.replaceAll(sep, '/')}/`.startsWith(`${folder}/`));
  return place < 0 ? ORDER.length : place;
}
