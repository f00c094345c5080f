/**
 * The one shell that the client's modules work with, in the test's own process, over folders and a configuration of
 * the test's. Import these modules only after `prepareShell`, because they read paths and settings when they load.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { vi } from 'vitest';
import { withPublicHosts } from '../../service/public-hosts';
import { createEndpointsAt } from '../../src/config/endpoints';

const CONFIG_PATH = fileURLToPath(new URL('../../config/appConfig/runtime.json', import.meta.url));

export interface ShellSetting {
  /** The server that plays every host of the service. */
  serviceUrl: string;
  /** Laid over the development configuration. */
  config?: Record<string, unknown>;
  /** Files of the application folder, by path. */
  files?: Record<string, string>;
}

export async function prepareShell({ serviceUrl, config, files = {} }: ShellSetting) {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-'));
  const appFolder = join(folder, 'application');
  const runtimeConfig = {
    ...withPublicHosts(JSON.parse(await readFile(CONFIG_PATH, 'utf8'))),
    appHost: serviceUrl,
    endpoints: createEndpointsAt(serviceUrl),
    ...config,
  };
  for (const [path, content] of Object.entries({
    ...files,
    'config/appConfig/runtime.json': JSON.stringify(runtimeConfig),
  })) {
    await mkdir(dirname(join(appFolder, path)), { recursive: true });
    await writeFile(join(appFolder, path), content);
  }
  process.env.VELMORA_APP_ROOT = appFolder;
  // Else the browser would save files of the tests' pages in the user's own folder.
  process.env.HOME = folder;
  const shell = await import('../../src/shell');
  shell.application.setPath('appData', join(folder, 'data'));

  const end = async () => {
    // Quitting would end the process of the tests, which has more to do.
    const exitSpy = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
    shell.application.quit();
    await vi.waitUntil(() => exitSpy.mock.calls.length > 0, { timeout: 10_000 });
    exitSpy.mockRestore();
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  };
  return { ...shell, folder, end };
}
