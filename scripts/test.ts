/** `npm test`: sets up, checks, runs the unit tests and the tests of the real client. Arguments go to the test runner. */
import { spawnSync } from 'node:child_process';
import { ensureBrowser } from './browser';
import { build } from './build';
import { check } from './check';

const isGood = await check();
ensureBrowser();
await build({ driven: true });
const tests = spawnSync(
  process.execPath,
  ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)],
  {
    stdio: 'inherit',
  },
);
process.exitCode = isGood && tests.status === 0 ? 0 : 1;
