import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeFolder } from './remove-folder';

/**
 * Gives the unit tests of one run a folder for settings. In the user's own folder they would change the settings of the
 * user's client, and find what earlier runs have left.
 */
export default function setup(): void {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-settings-'));
  Object.assign(process.env, { XDG_CONFIG_HOME: folder, APPDATA: folder });
  // By then no test process writes into it any more.
  process.once('exit', () => removeFolder(folder));
}
