/**
 * `npm run package`: lays the client as an installed program into `out/package/linux` and `out/package/windows`, each
 * with a Node of its own. Such a folder starts from anywhere, without npm and this checkout. `-- windows` makes only
 * one. `out/package/update-<appVersionCode>.zip` brings the clients that are installed already to this version.
 *
 * `-- --without-key` allows clients that run updates without a signature, for a trial.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { CONFIG_PATH } from '../src/update/hot/resources';
import { APP_ROOT, build } from './build';
import { packageClient, updateBundle } from './installed-client';
import { type System, systems } from './installed-program';
import { LICENCES, licencesOf } from './licences';
import { licenceOfNode } from './shipped-node';
import { signingKey } from './sign';

const out = fileURLToPath(new URL('../out/package', import.meta.url));
const args = process.argv.slice(2);
const isKeyOptional = args.includes('--without-key');
const requestedSystems = args.filter(arg => arg !== '--without-key') as System[];
const unknown = requestedSystems.find(system => !systems.includes(system));
if (unknown !== undefined) {
  console.error(`There is no package for "${unknown}", only for ${systems.join(' and ')}.`);
  process.exit(1);
}
const config = JSON.parse(await readFile(CONFIG_PATH, 'utf8'));
const key = await signingKey(config);
if (!key && !isKeyOptional) {
  console.error(`runtime.json has no key for updates, so these clients would run updates that nobody has signed.
"Make a key" in OPERATING.md tells how to get one. For a trial, run "npm run package -- --without-key".`);
  process.exit(1);
}

await build();
const licences = await Promise.all([
  ...[join(APP_ROOT, LICENCES), licenceOfNode()].map(path => readFile(path, 'utf8')),
  licencesOf(['node_modules/koffi']),
]);
for (const system of requestedSystems.length > 0 ? requestedSystems : systems) {
  await packageClient(system, join(out, system), APP_ROOT);
  await writeFile(join(out, system, LICENCES), licences.join('\n\n\n'));
  console.log(`The client for ${system} lies in ${join(out, system)}.`);
}
// Clients count how often a file has failed by its name.
await writeFile(join(out, `update-${config.appVersionCode}.zip`), await updateBundle(APP_ROOT, key));
