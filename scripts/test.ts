/**
 * `npm test`: checks the code, runs the unit tests and the integration tests, and then the smoke test. The smoke test
 * runs again up to the end of the first class, with windows that behave as on Windows and macOS. The first failure ends
 * the command, so the last lines say why. Arguments go to the test runner; the smoke test is then left out.
 */
import { spawnSync } from 'node:child_process';
import { ensureBrowser } from './browser';
import { build } from './build';
import { check } from './check';

if (!(await check())) process.exit(1);
await ensureBrowser();
await build({ driven: true });
const chosen = process.argv.slice(2);
const isGood =
  run('node_modules/vitest/vitest.mjs', 'run', ...chosen) &&
  (chosen.length > 0 || (smoke() && smoke('--desktop', '--until', 'the student leaves the live class')));
process.exitCode = isGood ? 0 : 1;

function run(...args: string[]): boolean {
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0;
}

/** In CI a failed smoke test runs once more, since the machine may be busy. The output names the failed step. */
function smoke(...options: string[]): boolean {
  const go = () => run('--import', 'tsx', 'scripts/smoke.ts', ...options);
  return go() || (Boolean(process.env.CI) && go());
}
