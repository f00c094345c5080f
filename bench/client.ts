/** Starts a separate client for a measurement. It is headless, and stores everything in the given folder. */
import { join } from 'node:path';
import { DrivenClient } from '../driver/client';
import { createHomeEnvironment } from '../driver/own-home';

/** `folder` must already hold the configuration, `runtime.json`, which `startStandIn` writes. */
export function openClient(folder: string, env: NodeJS.ProcessEnv = {}): DrivenClient {
  return new DrivenClient({
    stdio: 'ignore',
    env: { ...createHomeEnvironment(folder, join(folder, 'runtime.json')), VELMORA_HEADLESS: '1', ...env },
  });
}
