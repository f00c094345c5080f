import { spawn } from 'node:child_process';
import dns from 'node:dns';
import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import './address-order';

const SERVER_SCRIPT = `const server = require('net').createServer(wire => wire.end('HTTP/1.1 204 No Content\\r\\n\\r\\n'));
  server.listen({ port: 0, host: '127.0.0.1', backlog: 1 }, () => console.log(server.address().port))`;

/** Elsewhere than on Linux, a full queue refuses connections. */
test.runIf(process.platform === 'linux')(
  'a host that takes long to connect is reached, though its IPv6 address leads nowhere',
  async () => {
    const addresses = [
      { address: '127.0.0.1', family: 4 },
      { address: '::1', family: 6 },
    ];
    vi.spyOn(dns, 'lookup').mockImplementation(((
      _host: string,
      _options: object,
      callback: (error: null, addresses: object[]) => void,
    ) =>
      callback(
        null,
        dns.getDefaultResultOrder() === 'ipv6first' ? addresses.reverse() : addresses,
      )) as never);
    const server = spawn(process.execPath, ['-e', SERVER_SCRIPT], { stdio: ['ignore', 'pipe', 'inherit'] });
    // Ends it also while it is stopped.
    onTestFinished(() => void server.kill('SIGKILL'));
    const port = Number(String((await once(server.stdout, 'data'))[0]));
    server.kill('SIGSTOP');
    // These fill its queue, so that the next connection has to wait.
    const queuedConnections = [0, 1].map(() => connect(port, '127.0.0.1').on('error', () => {}));
    await Promise.all(queuedConnections.map(connection => once(connection, 'connect')));
    const whenAnswered = fetch(`http://far.test:${port}/`).then(
      ({ status }) => status,
      error => error.cause,
    );
    await delay(600);
    server.kill('SIGCONT');
    expect(await whenAnswered).toBe(204);
    for (const connection of queuedConnections) connection.destroy();
  },
);
