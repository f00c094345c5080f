/**
 * `npm run package`: lays the client as an installed program into `out/package/linux` and `out/package/windows`, each
 * with a Node of its own. Such a folder starts from anywhere, without npm and this checkout. `-- windows` makes only
 * one. `out/package/update-<appVersionCode>.zip` brings the clients that are installed already to this version.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { CONFIG } from '../src/update/hot/resources';
import { APP_ROOT, build } from './build';
import { packageClient, updateBundle } from './installed-client';
import { type System, systems } from './installed-program';
import { LICENCES, licencesOf } from './licences';
import { licenceOfNode } from './shipped-node';
import { signingKey } from './sign';

const out = fileURLToPath(new URL('../out/package', import.meta.url));
const asked = process.argv.slice(2) as System[];
const unknown = asked.find(system => !systems.includes(system));
if (unknown !== undefined) {
  console.error(`There is no package for "${unknown}", only for ${systems.join(' and ')}.`);
  process.exit(1);
}

await build();
const config = JSON.parse(await readFile(join(APP_ROOT, CONFIG), 'utf8'));
const key = await signingKey(config);
const licences = await Promise.all([
  ...[join(APP_ROOT, LICENCES), licenceOfNode()].map(it => readFile(it, 'utf8')),
  licencesOf(['node_modules/koffi']),
]);
for (const system of asked.length > 0 ? asked : systems) {
  await packageClient(system, join(out, system), APP_ROOT);
  await writeFile(join(out, system, LICENCES), licences.join('\n\n\n'));
  console.log(`The client for ${system} lies in ${join(out, system)}.`);
}
// Clients count how often a file has failed by its name.
await writeFile(join(out, `update-${config.appVersionCode}.zip`), await updateBundle(APP_ROOT, key));
if (!key) console.warn('These clients run updates without a signature: see "Make a key" in OPERATING.md.');
