import { execFile } from 'node:child_process';
import dns from 'node:dns';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import { certificate } from '../../../test/support/certificate';
import { AddressMap } from './address-map';
import { CookieStore } from './cookie-store';
import { HttpClient } from './http-client';
import { HookChain } from './request-hooks';
import { trustSystem } from './system-authorities';

const UNREADABLE = '-----BEGIN CERTIFICATE-----\nMIIB\n-----END CERTIFICATE-----';
vi.mock('../desktop/programs', async original => ({
  ...(await original<object>()),
  runProgram: async () => ({ output: `${UNREADABLE}\n${certificate.cert}` }),
}));

test('an authority that the system trusts is trusted by this process, and by those that it starts later', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'));
  const server = createServer(certificate, (_, response) => response.end('there')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  vi.stubEnv('NODE_EXTRA_CA_CERTS', undefined);
  vi.spyOn(dns, 'lookup').mockImplementation(((
    _host: string,
    _options: object,
    tell: (error: null, found: object[]) => void,
  ) => tell(null, [{ address: '127.0.0.1', family: 4 }])) as never);

  const client = new HttpClient({
    map: new AddressMap(),
    hooks: new HookChain(),
    cookies: new CookieStore(() => false),
    bodyOf: async () => '',
    userAgent: () => 'velmora',
    trustSystem: () => trustSystem(folder),
  });
  expect(await (await client.request({ url: `https://fronts.test:${port}/` })).text()).toBe('there');

  const place = JSON.stringify({ host: '127.0.0.1', servername: 'fronts.test', port, agent: false });
  const script = `require('https').get(${place}, answer => console.log(answer.statusCode))`;
  expect((await promisify(execFile)(process.execPath, ['-e', script])).stdout).toBe('200\n');

  vi.unstubAllEnvs();
  server.close();
  server.closeAllConnections();
  rmSync(folder, { recursive: true });
});
