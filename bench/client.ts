/** A client of its own for a measurement: nothing is seen of it, and all that it stores lies in the folder. */
import { join } from 'node:path';
import { DrivenClient } from '../driver/client';
import { ownHome } from '../driver/own-home';

/** The folder also holds the configuration that `startStandIn` has written. */
export function openClient(folder: string, env: NodeJS.ProcessEnv = {}): DrivenClient {
  return new DrivenClient({
    stdio: 'ignore',
    env: { ...ownHome(folder, join(folder, 'runtime.json')), VELMORA_HEADLESS: '1', ...env },
  });
}
