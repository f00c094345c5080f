/** The licences of npm packages, which ask that their texts come along with every copy. */
import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Name of the file with the licences: in the built client, in an installed one, and in packages for page authors. */
export const LICENCES_FILE = 'licences.txt';

const LICENCE_NAME_PATTERN = /^(licen[cs]e|copying|notice)/i;

const root = fileURLToPath(new URL('..', import.meta.url));

/** Returns the licences of all npm packages from which these files come. It is empty if there are none. */
export async function readLicences(files: string[]): Promise<string> {
  // A package can be in the folder of another one.
  const folders = files.map(file => /node_modules\/(.*\/node_modules\/)?(@[^/]+\/)?[^/]+/.exec(file)?.[0]);
  const packageFolders = [...new Set(folders)].filter(folder => folder !== undefined).sort();
  return (await Promise.all(packageFolders.map(readLicence))).join(`\n\n${'-'.repeat(80)}\n\n`);
}

async function readLicence(folder: string): Promise<string> {
  const readText = async (name: string) => (await readFile(join(root, folder, name), 'utf8')).trim();
  const { name, version, repository, homepage } = JSON.parse(await readText('package.json'));
  // A part of a package can have a licence of its own, in its folder.
  const paths = await readdir(join(root, folder), { recursive: true });
  const licencePaths = paths
    .filter(path => !path.includes('node_modules') && LICENCE_NAME_PATTERN.test(basename(path)))
    .sort();
  // Some licences also ask where the source code is.
  const head = `${name} ${version}\n${repository?.url ?? repository ?? homepage ?? ''}`;
  return [head, ...(await Promise.all(licencePaths.map(readText)))].join('\n\n');
}
