/** Starts the stand-in service and writes the configuration with which the client finds it. */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isOnInternet } from '../service/public-hosts';
import { type Service, startService } from '../service/server';
import { allPlayedBy } from '../src/config/endpoints';
import { APP_ROOT } from './build';

/** Writes the configuration to `configPath`. Start the client with this path in the variable VELMORA_RUNTIME_CONFIG. */
export async function startStandIn(
  configPath: string,
  changes: Record<string, unknown> = {},
  port?: number,
): Promise<Service> {
  const service = await startService(port);
  const built = JSON.parse(await readFile(`${APP_ROOT}/config/appConfig/runtime.json`, 'utf8'));
  const endpoints = allPlayedBy(service.origin);
  const { storage, reachability } = endpoints;
  const config = {
    ...built,
    envType: 'Test',
    lorqUrl: `${service.origin}/lorq/list`,
    // On the private internet the stand-in has the hosts that the built configuration names.
    ...(isOnInternet ? { endpoints: { storage, reachability } } : { appHost: service.origin, endpoints }),
    ...changes,
  };
  await mkdir(dirname(configPath), { recursive: true });
  await writeFile(configPath, JSON.stringify(config, null, 2));
  return service;
}
