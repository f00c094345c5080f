import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'velmora-config-'));
const configPath = join(folder, 'runtime.json');
afterAll(() => rmSync(folder, { recursive: true }));

function load(content: string) {
  writeFileSync(configPath, content);
  return import('./runtime');
}

beforeEach(() => {
  vi.resetModules();
  vi.stubEnv('VELMORA_RUNTIME_CONFIG', configPath);
});

test('a build can override single addresses, and neither addresses nor keys are part of runtimeConfig', async () => {
  const configuration = {
    appName: 'Pirna',
    endpoints: { mainApi: 'http://127.0.0.1:1' },
    keys: { uploadFile: 'secret' },
  };
  const { runtimeConfig, endpoints, accessKeys } = await load(JSON.stringify(configuration));
  expect(runtimeConfig).toEqual({ appName: 'Pirna' });
  expect(endpoints).toMatchObject({ mainApi: 'http://127.0.0.1:1', webSite: 'www.velmora.example' });
  expect(accessKeys).toMatchObject({ uploadFile: 'secret', collector: 'tamrexu' });
});

test('a damaged configuration file throws an error that names the file', async () => {
  await expect(load('{"appName":')).rejects.toThrow(configPath);
});
