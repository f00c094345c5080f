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
import { createUpdateBundle, packageClient } from './installed-client';
import { type System, systemNames } from './installed-program';
import { LICENCES_FILE, readLicences } from './licences';
import { fetchNodeLicence } from './shipped-node';
import { readSigningKey } from './sign';

const outFolder = fileURLToPath(new URL('../out/package', import.meta.url));
const args = process.argv.slice(2);
const isKeyOptional = args.includes('--without-key');
const requestedSystems = args.filter(arg => arg !== '--without-key') as System[];
const unknownSystem = requestedSystems.find(system => !systemNames.includes(system));
if (unknownSystem !== undefined) {
  console.error(`There is no package for "${unknownSystem}", only for ${systemNames.join(' and ')}.`);
  process.exit(1);
}
const config = JSON.parse(await readFile(CONFIG_PATH, 'utf8'));
const signingKey = await readSigningKey(config);
if (!signingKey && !isKeyOptional) {
  console.error(`runtime.json has no key for updates, so these clients would run updates that nobody has signed.
"Make a key" in OPERATING.md tells how to get one. For a trial, run "npm run package -- --without-key".`);
  process.exit(1);
}

await build();
const licences = await Promise.all([
  ...[join(APP_ROOT, LICENCES_FILE), fetchNodeLicence()].map(path => readFile(path, 'utf8')),
  readLicences(['node_modules/koffi']),
]);
for (const system of requestedSystems.length > 0 ? requestedSystems : systemNames) {
  await packageClient(system, join(outFolder, system), APP_ROOT);
  await writeFile(join(outFolder, system, LICENCES_FILE), licences.join('\n\n\n'));
  console.log(`The client for ${system} lies in ${join(outFolder, system)}.`);
}
// The version is part of the file's name, because clients count failures by that name.
await writeFile(
  join(outFolder, `update-${config.appVersionCode}.zip`),
  await createUpdateBundle(APP_ROOT, signingKey),
);
