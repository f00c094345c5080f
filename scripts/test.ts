/**
 * `npm test`: checks the code, runs the unit tests and the integration tests, and then the parts of the smoke test side by
 * side. One of them is its first steps once more, up to the end of the first class, with windows that behave as on Windows
 * and macOS. The first failure ends the command, so the last lines say why. Arguments go to the test runner; the smoke test
 * is then left out.
 */
import { spawnSync } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { PATIENCE } from '../driver/patience';
import { ensureBrowser } from './browser';
import { check } from './check';
import { ensureDisplayPrograms } from './display';
import { ensureInternetPrograms } from './private-internet';
import { type Command, runSideBySide } from './side-by-side';
import { buildWithStandIn } from './stand-in';

/** In CI a failed smoke test runs once more, since the machine may be busy. The output names the failed step. */
const createSmokeCommand = (name: string, ...options: string[]): Command => ({
  name,
  nodeArgs: ['--import', 'tsx', 'scripts/smoke.ts', '--built', ...options],
  retries: process.env.CI ? 1 : 0,
});

/** The longest first. */
const PARTS: Command[] = [
  createSmokeCommand('smoke test in class', '--part', 'class'),
  createSmokeCommand('smoke test on a display', '--desktop', '--until', 'the student leaves the live class'),
  createSmokeCommand('smoke test at home', '--part', 'home'),
  createSmokeCommand('smoke test of other clients', '--part', 'clients'),
];
/** Clients mostly wait. But with few cores, four of them at once would exceed the time limits of some steps. */
const CONCURRENCY = availableParallelism() < 8 ? 2 : PARTS.length;

if (!(await check())) process.exit(1);
await ensureBrowser();
await buildWithStandIn({ withDriver: true });
const testArguments = process.argv.slice(2);
if (testArguments.length > 0) process.exit(runVitest(...testArguments) ? 0 : 1);
if (process.platform !== 'linux') {
  console.log('Here only the unit tests follow. `npm run smoke` tries the real client.');
  process.exit(runVitest('--project', 'unit') ? 0 : 1);
}

// Installed before the tests: parallel tests would get in each other's way.
ensureDisplayPrograms();
ensureInternetPrograms();
let hasPassed = runVitest();
// The parts of the smoke test slow each other down.
process.env.VELMORA_PATIENCE = String(Math.max(3, PATIENCE));
hasPassed &&= await runSideBySide(PARTS, CONCURRENCY);
process.exit(hasPassed ? 0 : 1);

function runVitest(...args: string[]): boolean {
  const vitestArguments = ['node_modules/vitest/vitest.mjs', 'run', ...args];
  return spawnSync(process.execPath, vitestArguments, { stdio: 'inherit' }).status === 0;
}
