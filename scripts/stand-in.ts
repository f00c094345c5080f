/** Builds and starts the stand-in for the online service. */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { coursewareNames, createSignalList, PRACTICE_GAME } from '../service/courseware/catalogue';
import { hasPrivateInternet, withPublicHosts } from '../service/public-hosts';
import { type Service, startService } from '../service/server';
import { createEndpointsAt } from '../src/config/endpoints';
import { APP_ROOT, build, buildPages, findFiles } from './build';

const BUILD_FOLDER = fileURLToPath(new URL('../build/service', import.meta.url));
const SITES = ['home', 'marked-lesson', 'room', 'teacher'];

/** Builds the client and the stand-in. */
export async function buildWithStandIn(options?: Parameters<typeof build>[0]): Promise<void> {
  await Promise.all([build(options), ...SITES.map(buildSite), buildCourseware()]);
}

async function buildSite(folder: string): Promise<void> {
  const pagePaths = await findFiles(`service/${folder}`, /\.html$/);
  await buildPages(`service/${folder}`, pagePaths, join(BUILD_FOLDER, folder));
}

/** Builds the packages that lessons and practice download. Each folder has all that it needs. */
async function buildCourseware(): Promise<void> {
  const folderOf = (name: string) => join(BUILD_FOLDER, 'courseware', name);
  await Promise.all(
    [...coursewareNames, PRACTICE_GAME].map(name =>
      buildPages(`service/courseware/${name}`, [`service/courseware/${name}/index.html`], folderOf(name)),
    ),
  );
  for (const name of coursewareNames) {
    await writeFile(join(folderOf(name), 'container-signal.json'), JSON.stringify(createSignalList(name)));
  }
}

/**
 * Starts the stand-in, and writes the configuration with which the client finds it to `configPath`. Start the client with
 * this path in the variable VELMORA_RUNTIME_CONFIG.
 */
export async function startStandIn(
  configPath: string,
  configChanges: Record<string, unknown> = {},
  port?: number,
): Promise<Service> {
  const service = await startService(port);
  const builtConfig = JSON.parse(await readFile(`${APP_ROOT}/config/appConfig/runtime.json`, 'utf8'));
  const endpoints = createEndpointsAt(service.origin);
  const { storage, reachability } = endpoints;
  const config = {
    ...withPublicHosts(builtConfig),
    envType: 'Test',
    lorqUrl: `${service.origin}/lorq/list`,
    ...(hasPrivateInternet
      ? { endpoints: { storage, reachability } }
      : { appHost: service.origin, endpoints }),
    ...configChanges,
  };
  await mkdir(dirname(configPath), { recursive: true });
  await writeFile(configPath, JSON.stringify(config, null, 2));
  return service;
}
