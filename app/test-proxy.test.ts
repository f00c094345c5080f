import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { type AddressInfo, connect, type Server } from 'node:net';
import { text } from 'node:stream/consumers';
import { request } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createDispatcher } from '../src/downloads/dispatcher';
import { certificate } from '../test/support/certificate';
import { proxyMainProcess } from './test-proxy';

test('requests of the main process and of its helper processes pass the test proxy', async () => {
  const tunnelTargets: (string | undefined)[] = [];
  const proxyAddress = await startServer(
    http.createServer().on('connect', ({ url }, socket) => {
      tunnelTargets.push(url);
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      socket.pipe(connect(Number(url?.split(':')[1]), '127.0.0.1')).pipe(socket);
    }),
  );
  const plainAddress = await startServer(http.createServer((_, response) => response.end('plain')));
  const secureAddress = await startServer(
    https.createServer(certificate, (_, response) => response.end('secure')),
  );
  proxyMainProcess(`http://${proxyAddress}`);
  vi.stubEnv('VELMORA_TEST_PROXY', `http://${proxyAddress}`);

  const responseTexts = [
    await (await fetch(`http://${plainAddress}`)).text(),
    await (await request(`http://${plainAddress}`, { dispatcher: createDispatcher() })).body.text(),
    await readResponseText(onResponse =>
      http.get(`http://${plainAddress}`, { agent: new http.Agent({ keepAlive: true }) }, onResponse),
    ),
    await readResponseText(onResponse =>
      https.get(`https://${secureAddress}`, { rejectUnauthorized: false }, onResponse),
    ),
  ];
  expect(responseTexts).toEqual(['plain', 'plain', 'plain', 'secure']);
  expect(tunnelTargets).toEqual([plainAddress, plainAddress, plainAddress, secureAddress]);
});

async function startServer(server: Server): Promise<string> {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const readResponseText = async (
  sendRequest: (onResponse: (response: IncomingMessage) => void) => http.ClientRequest,
) => text(await new Promise<IncomingMessage>((resolve, reject) => sendRequest(resolve).on('error', reject)));
