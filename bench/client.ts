/** A client of its own for a measurement: nothing is seen of it, and all that it stores lies in the folder. */
import { join } from 'node:path';
import { DrivenClient } from '../driver/client';

/** The folder also holds the configuration that `startStandIn` has written. */
export function openClient(folder: string, env: NodeJS.ProcessEnv = {}): DrivenClient {
  return new DrivenClient({
    stdio: 'ignore',
    env: {
      ...process.env,
      HOME: folder,
      XDG_CONFIG_HOME: join(folder, '.config'),
      XDG_DATA_HOME: join(folder, '.local/share'),
      APPDATA: join(folder, 'Roaming'),
      VELMORA_RUNTIME_CONFIG: join(folder, 'runtime.json'),
      VELMORA_HEADLESS: '1',
      ...env,
    },
  });
}
