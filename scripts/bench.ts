/** `npm run bench [-- name ...]`: prints each measurement with the limit it has to keep. */
import { spawnSync } from 'node:child_process';
import { groupNames, runGroup } from '../bench';
import { ensureBrowser } from './browser';
import { buildWithStandIn } from './stand-in';

const [first, ...others] = process.argv.slice(2);

if (first === '--only') {
  process.exit((await runGroup(others[0]!)) ? 0 : 1);
}
await ensureBrowser();
await buildWithStandIn({ driven: true });
const wanted = first ? [first, ...others] : groupNames;
// Each group of measurements has a process of its own, so that none is influenced by the one before.
const isGood = wanted.map(name => {
  const args = ['--import', 'tsx', 'scripts/bench.ts', '--only', name];
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0;
});
process.exitCode = isGood.every(Boolean) ? 0 : 1;
