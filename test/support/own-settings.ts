import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { withPublicHosts } from '../../service/public-hosts';
import { CONFIG_PATH } from '../../src/update/hot/resources';
import { removeFolder } from './remove-folder';

/**
 * Gives the unit tests of one run a folder for settings. In the user's own folder they would change the settings of the
 * user's client, and find what earlier runs have left. The folder also has their configuration, which names no real service.
 */
export default function setup(): void {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-settings-'));
  const configPath = join(folder, 'runtime.json');
  writeFileSync(configPath, JSON.stringify(withPublicHosts(JSON.parse(readFileSync(CONFIG_PATH, 'utf8')))));
  Object.assign(process.env, {
    XDG_CONFIG_HOME: folder,
    APPDATA: folder,
    VELMORA_RUNTIME_CONFIG: configPath,
  });
  // By then no test process writes into it any more.
  process.once('exit', () => removeFolder(folder));
}
