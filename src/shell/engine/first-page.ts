import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';

/** Exists in the engine's requests only: the windows' own pages and the answers to blocking questions live there. */
export const RESERVED_HOST = 'window.shell';
export const HOST_ADDRESS = `https://${RESERVED_HOST}/window`;

export interface FirstPage {
  switches: [name: string, value: string][];
  close(): void;
}

/**
 * The browser comes with a window that asks for its page before anybody can answer. The question is left waiting at a
 * port of this machine until the shell asks again: meanwhile the page's process starts, which takes longest.
 */
export async function prepareFirstPage(): Promise<FirstPage> {
  const waiting = new Set<Socket>();
  const server = createServer(socket => {
    waiting.add(socket.unref());
    socket.on('error', () => {});
  });
  server.listen(0, '127.0.0.1').unref();
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    switches: [
      ['host-resolver-rules', `MAP ${RESERVED_HOST}:443 127.0.0.1:${port}`],
      ['proxy-bypass-list', RESERVED_HOST],
      ['app', HOST_ADDRESS],
    ],
    close() {
      server.close();
      for (const socket of waiting) socket.destroy();
    },
  };
}
