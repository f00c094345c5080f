import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * A host that every browser resolves to this machine, and whose site no page shares. Never rename it: the browser keeps
 * what pages store by the site around them, so students would lose all of that.
 */
export const HOST_PAGE_HOSTNAME = 'window.localhost';
const LOOPBACK = '127.0.0.1';

export interface HostServer {
  /** The address of the page that fills each of the engine's windows. */
  readonly address: string;
  readonly switches: [name: string, value: string][];
  close(): void;
}

/**
 * Serves the host page over HTTP. The browser opens its first window, and asks for that window's page, long before
 * the shell can talk to it; thanks to the server the page is there by then.
 */
export async function serveHostPage(html: string): Promise<HostServer> {
  const path = `/${randomBytes(24).toString('base64url')}`;
  const server = createServer((request, response) => {
    if (request.url !== path) return void response.writeHead(404).end();
    response.writeHead(200, { 'content-type': 'text/html', 'cache-control': 'no-store' }).end(html);
  });
  server.listen(0, LOOPBACK).unref();
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const address = `http://${HOST_PAGE_HOSTNAME}:${port}${path}`;
  return {
    address,
    switches: [
      ['app', address],
      ['proxy-bypass-list', HOST_PAGE_HOSTNAME],
      // Browsers try "::1" first, where a program of another user could listen at the same port, and fill our windows.
      ['host-resolver-rules', `MAP ${HOST_PAGE_HOSTNAME} ${LOOPBACK}`],
    ],
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
