import { execFile } from 'node:child_process';
import dns from 'node:dns';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import { certificate } from '../../../test/support/certificate';
import { AddressMap } from './address-map';
import { CookieStore } from './cookie-store';
import { HookChain } from './hook-chain';
import { HttpClient } from './http-client';

/** Only Linux names the file of its authorities in a variable. */
const canTest = process.platform === 'linux' && 'setDefaultCACertificates' in tls;

test.runIf(canTest)('an authority of the system is trusted here, and by later processes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'));
  const server = createServer(certificate, (_, response) => response.end('there')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  writeFileSync(join(folder, 'system.pem'), certificate.cert);
  vi.stubEnv('SSL_CERT_FILE', join(folder, 'system.pem'));
  vi.stubEnv('NODE_USE_SYSTEM_CA', undefined);
  vi.spyOn(dns, 'lookup').mockImplementation(((
    _host: string,
    _options: object,
    callback: (error: null, addresses: object[]) => void,
  ) => callback(null, [{ address: '127.0.0.1', family: 4 }])) as never);

  const client = new HttpClient({
    map: new AddressMap(),
    hooks: new HookChain(),
    cookies: new CookieStore(() => false),
    bodyUrlOf: async () => '',
    getUserAgent: () => 'velmora',
  });
  expect(await (await client.request({ url: `https://fronts.test:${port}/` })).text()).toBe('there');

  const requestOptions = JSON.stringify({ host: '127.0.0.1', servername: 'fronts.test', port, agent: false });
  const script = `require('https').get(${requestOptions}, answer => console.log(answer.statusCode))`;
  expect((await promisify(execFile)(process.execPath, ['-e', script])).stdout).toBe('200\n');

  vi.unstubAllEnvs();
  server.close();
  server.closeAllConnections();
  rmSync(folder, { recursive: true });
});
