/**
 * The stand-in for the online service: a small server on loopback that plays every peer of the client and remembers
 * what it was asked.
 *
 * A peer is a file in `service/peers/` that exports `peer: Peer`; all of them are served together. Its routes are
 * tried in order, the first that matches answers. What a peer answers may depend on state that the peer keeps and
 * that tests change: in the same process through its exports, from another one by `POST /__control/<peer name>`.
 *
 * `GET /__requests` answers the record of requests, `DELETE /__requests` empties it.
 */
import { readdir, readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import { createSecureServer } from 'node:http2';
import { type AddressInfo, createServer as createSocketServer, type Server, type Socket } from 'node:net';
import { Duplex, Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { parseForm } from './form';
import {
  addPublicHeaders,
  assignAddress,
  CONTENT_HOST,
  changeAddress,
  hasPrivateInternet,
  publicNameOf,
  redirectToContentNetwork,
} from './public-hosts';

export interface ServiceRequest {
  method: string;
  /** Without the query. */
  path: string;
  query: URLSearchParams;
  /** Lower-case names. */
  headers: Record<string, string>;
  body: Buffer;
  /** The name of the host that was asked: "main" or one of `Service.openHost`. */
  host: string;
  /** Where that host is reached, "http://127.0.0.1:4000". */
  origin: string;
  json<T = Record<string, unknown>>(): T;
  /** Fields of a multipart or URL-encoded form; a file is its content. */
  form(): Promise<Record<string, string | Buffer>>;
}

export interface ServiceAnswer {
  status?: number;
  headers?: Record<string, string | string[]>;
  /** Anything but text, bytes and streams is sent as JSON. */
  body?: unknown;
  /** Milliseconds before the answer begins. */
  delay?: number;
  /** Never answers; the connection stays open. */
  hang?: boolean;
}

export interface Route {
  /** Any method when absent. */
  method?: string;
  path: string | RegExp;
  answer(request: ServiceRequest, match: RegExpMatchArray | null): ServiceAnswer | Promise<ServiceAnswer>;
}

export interface Peer {
  name: string;
  routes: Route[];
  /** Takes a change from outside, such as `{"fail": true}`. */
  control?(change: Record<string, unknown>): void;
  /** Other servers of this peer (UDP, sockets) start here and end with the returned function. */
  start?(service: Service): Promise<() => void | Promise<void>>;
}

export interface RecordedRequest {
  at: number;
  host: string;
  method: string;
  path: string;
  query: Record<string, string>;
  headers: Record<string, string>;
  /** Text as it came, the fields of a multipart form as JSON, other content as "<1234 bytes>". */
  body: string;
  status: number;
}

const MAX_RECORDED_BYTES = 1_000_000;

export class Service {
  readonly requests: RecordedRequest[] = [];
  /** Each host's server accepts connections, and passes them on to an HTTP server. */
  private readonly hosts = new Map<string, { server: Server; origin: string }>();
  /** All connections, with the name of the host. */
  private readonly connections = new Map<Socket, string>();
  private isOutOfReach = false;
  private readonly stopFunctions: (() => void | Promise<void>)[] = [];

  constructor(private readonly peers: readonly Peer[]) {}

  async start(port = 0): Promise<this> {
    await this.openHost('main', port);
    if (hasPrivateInternet) await this.openHost(CONTENT_HOST);
    for (const peer of this.peers) {
      if (peer.start) this.stopFunctions.push(await peer.start(this));
    }
    return this;
  }

  /** Opens another address with the same routes, for peers that play several hosts. Returns its origin. */
  async openHost(name: string, port = 0, isSecure = hasPrivateInternet): Promise<string> {
    const listener: RequestListener = (request, response) => {
      this.serve(name, request, response).catch(error => {
        if (!response.headersSent) response.writeHead(500);
        response.end(String(error));
      });
    };
    const httpServer = isSecure
      ? createSecureServer({ ...(await readCertificate()), allowHTTP1: true }, listener as never)
      : createServer(listener);
    const server = createSocketServer(connection => {
      if (this.isOutOfReach) return connection.destroy();
      this.connections.set(connection, name);
      connection.on('error', () => {}).once('close', () => this.connections.delete(connection));
      // TLS would read directly from a socket, and `changeNetwork` couldn't stop that. So it gets a stream around it.
      httpServer.emit(
        'connection',
        isSecure ? Duplex.from({ readable: connection, writable: connection }) : connection,
      );
    });
    await new Promise<void>((resolve, reject) => {
      const listenOptions = hasPrivateInternet
        ? { port: 443, host: assignAddress(name) }
        : { port, host: '127.0.0.1' };
      server.once('error', reject).listen(listenOptions, resolve);
    });
    const authority = hasPrivateInternet
      ? publicNameOf(name)
      : `127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.hosts.set(name, { server, origin: `${isSecure ? 'https' : 'http'}://${authority}` });
    return this.originOf(name);
  }

  /** Makes all open connections dead without closing them, as when the student's computer joins another network. */
  changeNetwork(): void {
    if (hasPrivateInternet) changeAddress();
    for (const connection of this.connections.keys()) {
      connection.pause();
      connection.write = () => true;
    }
  }

  /** With false all connections are cut and new ones refused, as if the student's computer had no network. */
  setReachable(isReachable: boolean): void {
    this.isOutOfReach = !isReachable;
    if (!isReachable) for (const connection of this.connections.keys()) connection.destroy();
  }

  /** The host stops answering, as if it had gone from the network. */
  async closeHost(name: string): Promise<void> {
    const host = this.hosts.get(name);
    this.hosts.delete(name);
    for (const [connection, hostName] of this.connections) if (hostName === name) connection.destroy();
    await new Promise<void>(resolve => (host ? host.server.close(() => resolve()) : resolve()));
  }

  get origin(): string {
    return this.originOf('main');
  }

  originOf(name: string): string {
    const host = this.hosts.get(name);
    if (!host) throw new Error(`no host "${name}"`);
    return host.origin;
  }

  async close(): Promise<void> {
    for (const stop of this.stopFunctions) await stop();
    for (const name of [...this.hosts.keys()]) await this.closeHost(name);
  }

  private async serve(hostName: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const serviceRequest = await readRequest(hostName, this.originOf(hostName), request);
    const answer = await this.answer(serviceRequest);
    if (!serviceRequest.path.startsWith('/__')) await this.record(serviceRequest, answer.status ?? 200);
    if (answer.hang) return;
    if (answer.delay) await new Promise(resolve => setTimeout(resolve, answer.delay));
    await sendAnswer(answer, serviceRequest, response);
  }

  private async answer(request: ServiceRequest): Promise<ServiceAnswer> {
    if (request.path.startsWith('/__')) return this.answerTestRequest(request);
    if (request.method === 'OPTIONS') return { status: 204 };
    const redirect = hasPrivateInternet && redirectToContentNetwork(request);
    if (redirect) return redirect;
    for (const route of this.peers.flatMap(peer => peer.routes)) {
      const match = matchRoute(route, request);
      if (match) return route.answer(request, match === true ? null : match);
    }
    return { status: 404, body: 'not found' };
  }

  private answerTestRequest(request: ServiceRequest): ServiceAnswer {
    if (request.path === '/__requests') {
      return { body: request.method === 'DELETE' ? this.requests.splice(0) : this.requests };
    }
    const peer = this.peers.find(p => request.path === `/__control/${p.name}`);
    if (!peer?.control) return { status: 404, body: 'no such peer' };
    peer.control(request.json());
    return { body: { errNo: 0 } };
  }

  private async record(request: ServiceRequest, status: number): Promise<void> {
    const { host, method, path, headers } = request;
    const query = Object.fromEntries(request.query);
    const body = await toReadableText(request);
    this.requests.push({ at: Date.now(), host, method, path, query, headers, body, status });
  }
}

/** A certificate for loopback and the private internet. Programs that npm and vitest start here trust it. */
async function readCertificate() {
  const [key, cert] = await Promise.all(
    ['key.pem', 'certificate.pem'].map(name => readFile(new URL(`class/${name}`, import.meta.url))),
  );
  return { key, cert };
}

async function toReadableText(request: ServiceRequest): Promise<string> {
  const contentType = request.headers['content-type'] ?? '';
  const { body } = request;
  if (contentType.startsWith('multipart/')) {
    const fields = await request.form().catch(() => ({}));
    return JSON.stringify(fields, (_name, value) =>
      value?.type === 'Buffer' ? describeSize(value.data) : value,
    );
  }
  const isText = body.length < MAX_RECORDED_BYTES && !/zip|octet|image|video|audio/.test(contentType);
  return isText ? body.toString('utf8') : describeSize(body);
}

const describeSize = (content: { length: number }) => `<${content.length} bytes>`;

/** All peers of `service/peers`, in the order of their file names. */
async function loadPeers(): Promise<Peer[]> {
  const folder = new URL('./peers/', import.meta.url);
  const files = (await readdir(folder))
    .filter(name => /^[\w-]+\.ts$/.test(name) && !name.includes('.test.'))
    .sort();
  const modules = await Promise.all(files.map(name => import(new URL(name, folder).href)));
  return modules.map((module: { peer?: Peer }) => module.peer).filter(peer => peer !== undefined);
}

export async function startService(port?: number): Promise<Service> {
  return new Service(await loadPeers()).start(port);
}

function matchRoute(route: Route, request: ServiceRequest): true | RegExpMatchArray | null {
  if (
    route.method &&
    route.method !== request.method &&
    !(route.method === 'GET' && request.method === 'HEAD')
  ) {
    return null;
  }
  if (typeof route.path === 'string') return route.path === request.path ? true : null;
  return request.path.match(route.path);
}

async function readRequest(
  hostName: string,
  origin: string,
  request: IncomingMessage,
): Promise<ServiceRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  const body = Buffer.concat(chunks);
  const url = new URL(request.url ?? '/', origin);
  const headers = Object.fromEntries(
    Object.entries(request.headers).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.join(', ') : (value ?? ''),
    ]),
  );
  return {
    method: request.method ?? 'GET',
    path: url.pathname,
    query: url.searchParams,
    headers,
    body,
    host: hostName,
    origin,
    json: () => JSON.parse(body.toString('utf8') || '{}'),
    form: () => parseForm(headers['content-type'] ?? '', body),
  };
}

async function sendAnswer(
  answer: ServiceAnswer,
  { method }: ServiceRequest,
  response: ServerResponse,
): Promise<void> {
  const { body } = answer;
  const isRaw =
    typeof body === 'string' || body instanceof Uint8Array || body instanceof Readable || body === undefined;
  response.writeHead(answer.status ?? 200, {
    'access-control-allow-origin': '*',
    'access-control-allow-headers': '*',
    'access-control-allow-methods': '*',
    'cache-control': 'no-store',
    'content-type': isRaw ? 'text/plain; charset=utf-8' : 'application/json; charset=utf-8',
    ...(hasPrivateInternet ? addPublicHeaders(answer.headers) : answer.headers),
  });
  if (method === 'HEAD') response.end();
  else if (body instanceof Readable) await pipeline(body, response);
  else response.end(isRaw ? body : JSON.stringify(body));
}
