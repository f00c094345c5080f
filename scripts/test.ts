/**
 * `npm test`: sets up, checks, runs the unit tests and the tests of the real client, and goes the road of a student, from
 * the first start to the end of a class, with windows that behave as on Windows and macOS. The rest of the road takes
 * minutes and is for `npm run smoke`. Arguments go to the test runner, which then runs alone.
 */
import { spawnSync } from 'node:child_process';
import { ensureBrowser } from './browser';
import { build } from './build';
import { check } from './check';

const isGood = await check();
ensureBrowser();
await build({ driven: true });
const chosen = process.argv.slice(2);
const areTestsGood = run('node_modules/vitest/vitest.mjs', 'run', ...chosen);
const road = ['scripts/smoke.ts', '--desktop', '--until', 'he says that he leaves, and is home'];
const isRoadGood = chosen.length > 0 || run('--import', 'tsx', ...road);
process.exitCode = isGood && areTestsGood && isRoadGood ? 0 : 1;

function run(...args: string[]): boolean {
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0;
}
