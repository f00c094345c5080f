/** `npm run bench [-- name ...]`: prints each measurement with the limit it has to keep. */
import { spawnSync } from 'node:child_process';
import { groupNames, runGroup } from '../bench';
import { ensureBrowser } from './browser';
import { buildWithStandIn } from './stand-in';

const [firstArgument, ...otherArguments] = process.argv.slice(2);

if (firstArgument === '--only') {
  process.exit((await runGroup(otherArguments[0]!)) ? 0 : 1);
}
const requestedGroups = firstArgument ? [firstArgument, ...otherArguments] : groupNames;
const unknownGroup = requestedGroups.find(name => !groupNames.includes(name));
if (unknownGroup !== undefined) {
  console.error(`No measurements are called "${unknownGroup}", only ${groupNames.join(', ')}.`);
  process.exit(1);
}
await ensureBrowser();
await buildWithStandIn({ withDriver: true });
// Each group of measurements has a process of its own, so that none is influenced by the one before.
const keptLimits = requestedGroups.map(name => {
  const args = ['--import', 'tsx', 'scripts/bench.ts', '--only', name];
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0;
});
process.exitCode = keptLimits.every(Boolean) ? 0 : 1;
