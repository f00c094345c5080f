import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** The folder of the built client. */
export const BUILT_CLIENT = fileURLToPath(new URL('../../build/app', import.meta.url));

if (!existsSync(BUILT_CLIENT))
  throw new Error('This test needs the built client. Run `npm run build` first.');
