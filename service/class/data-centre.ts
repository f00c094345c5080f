import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { WebSocketServer } from 'ws';
import type { Clock } from '../../src/signalling/clock';
import type { ClassRoom } from './class-room';
import type { Faults } from './faults';
import { MessageStream } from './streams';
import { StudentLine } from './student-line';

const readTextFile = (name: string) => readFileSync(new URL(name, import.meta.url), 'utf8');

/** The class servers of one place: a plain and a secure socket address, with their own count of messages. */
export class DataCentre {
  readonly stream: MessageStream;
  readonly lines = new Set<StudentLine>();
  private servers: Server[] = [];
  private readonly tcpSockets = new Set<Socket>();
  private readonly socketServer = new WebSocketServer({ noServer: true, handleProtocols: () => 'push' });

  constructor(
    readonly tag: string,
    versionOffset: number,
    private readonly roomOf: (sign: string) => ClassRoom | undefined,
    private readonly faults: Faults,
    private readonly clock: Pick<Clock, 'after'>,
  ) {
    this.stream = new MessageStream(versionOffset);
  }

  async start(): Promise<void> {
    // The certificate is no proof of anything. It only lets the client's secure connections succeed on this machine.
    const secureServer = createSecureServer({
      key: readTextFile('key.pem'),
      cert: readTextFile('certificate.pem'),
    });
    this.servers = [createServer(), secureServer];
    for (const server of this.servers) {
      server.on('upgrade', (request, tcpSocket: Socket, head) => this.acceptSocket(request, tcpSocket, head));
      await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
    }
  }

  get addresses() {
    const ports = this.servers.map(server => (server.address() as AddressInfo).port);
    const [wsPort, wssPort] = ports as [number, number];
    return { idcTag: this.tag, wsHost: '127.0.0.1', wsPort, wssHost: '127.0.0.1', wssPort };
  }

  drop(): void {
    for (const line of this.lines) line.drop();
  }

  async close(): Promise<void> {
    for (const tcpSocket of this.tcpSockets) tcpSocket.destroy();
    for (const server of this.servers) {
      server.closeAllConnections();
      await new Promise(resolve => server.close(resolve));
    }
  }

  private acceptSocket(request: IncomingMessage, tcpSocket: Socket, head: Buffer): void {
    this.tcpSockets.add(tcpSocket);
    tcpSocket.on('error', () => {}).once('close', () => this.tcpSockets.delete(tcpSocket));
    const room = this.roomOf(request.url?.split('secsign=')[1] ?? '');
    if (this.faults.ignoresRequests) return;
    if (!room || this.faults.opensNoSocket) {
      tcpSocket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      return;
    }
    const openLine = () =>
      this.socketServer.handleUpgrade(request, tcpSocket, head, socket => {
        const line = new StudentLine(socket, tcpSocket, room, this.stream, this.faults, this.clock);
        this.lines.add(line);
        socket.once('close', () => this.lines.delete(line));
      });
    if (this.faults.delayMs) this.clock.after(this.faults.delayMs, openLine);
    else openLine();
  }
}
