/** `npm run bench [-- name ...]`: prints each measurement with the limit it has to keep. */
import { runBenchmarks } from '../bench';
import { ensureBrowser } from './browser';
import { build } from './build';

ensureBrowser();
await build({ driven: true });
process.exit((await runBenchmarks(process.argv.slice(2))) ? 0 : 1);
