/** `npm run bench [name ...]`: prints each measurement with the limit it has to keep. */
import { ensureBrowser } from './browser';
import { build } from './build';

ensureBrowser();
await build({ driven: true });
await import('../bench/index');
