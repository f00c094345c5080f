/**
 * `npm run test:windows`: the unit tests and the smoke test, run by the Node of Windows under Wine. The browser is the
 * one of Linux, see lend-browser.ts. The first call sets up what it needs, in ~/.cache/.
 *
 * `-- unit FILES` runs only these unit tests, `-- smoke` only the smoke test.
 */
import { ensureBrowser } from '../browser';
import { openDisplay } from '../display';
import { lendBrowser } from './lend-browser';
import { prepareWindows } from './set-up';

const RUNS = {
  unit: ['node_modules/vitest/vitest.mjs', 'run', '--project=unit'],
  smoke: ['scripts/run.mjs', 'smoke', '--desktop'],
};
type Run = keyof typeof RUNS;

const [requestedRun, ...runArguments] = process.argv.slice(2);
if (requestedRun && !Object.hasOwn(RUNS, requestedRun)) {
  console.error(`There is no run "${requestedRun}", only ${Object.keys(RUNS).join(' and ')}.`);
  process.exit(1);
}

await ensureBrowser();
const windows = await prepareWindows();
// Programs under Wine would go on when this script is ended.
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => {
    windows.end();
    process.exit(1);
  });
}
const display = await openDisplay();
const browser = await lendBrowser({ display: display.name, driveCFolder: windows.driveCFolder });
const environment = {
  VELMORA_LENT_BROWSER: String(browser.port),
  VELMORA_PATIENCE: process.env.VELMORA_PATIENCE || '4',
  KILL_ROUNDS: '2',
};
const failedRuns: string[] = [];
for (const run of requestedRun ? [requestedRun as Run] : (Object.keys(RUNS) as Run[])) {
  console.log(`\nOn Windows: ${run}`);
  const code = await windows.runNode([...RUNS[run], ...runArguments], environment);
  if (code !== 0) failedRuns.push(run);
}
browser.close();
windows.end();
display.close();
console.log(
  failedRuns.length === 0 ? '\nGood on Windows.' : `\nFailed on Windows: ${failedRuns.join(', ')}.`,
);
process.exit(failedRuns.length === 0 ? 0 : 1);
