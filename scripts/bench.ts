/** `npm run bench [-- name ...]`: prints each measurement with the limit it has to keep. */
import { spawnSync } from 'node:child_process';
import { groupNames, runGroup } from '../bench';
import { ensureBrowser } from './browser';
import { buildWithStandIn } from './stand-in';

const [first, ...others] = process.argv.slice(2);

if (first === '--only') {
  process.exit((await runGroup(others[0]!)) ? 0 : 1);
}
const groups = first ? [first, ...others] : groupNames;
const unknown = groups.find(name => !groupNames.includes(name));
if (unknown !== undefined) {
  console.error(`No measurements are called "${unknown}", only ${groupNames.join(', ')}.`);
  process.exit(1);
}
await ensureBrowser();
await buildWithStandIn({ withDriver: true });
// Each group of measurements has a process of its own, so that none is influenced by the one before.
const results = groups.map(name => {
  const args = ['--import', 'tsx', 'scripts/bench.ts', '--only', name];
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0;
});
process.exitCode = results.every(Boolean) ? 0 : 1;
