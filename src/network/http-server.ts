/**
 * Serves downloaded courseware to online pages over loopback: the request chain sends their requests here. Uses the
 * first free port from 8889 on. Whatever runs on this computer can ask too, the student's ordinary browser included.
 */
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { inBackground } from '../base/log/background';
import { APP_USER_LOCAL_TEMP_PATH } from '../config';
import { readRange } from '../shell/network/byte-range';
import { TEMP_SUB_PATH_ENUM } from '../vocabulary';
import { createCoursewareHeaders, findFile, isWithin, LOCAL_RESOURCE_FOLDERS } from './local-files';

const LOOPBACK = '127.0.0.1';
/**
 * The "Host" header must name this computer. Otherwise a website whose name resolves to it (DNS rebinding) could read
 * the files as its own.
 */
const LOOPBACK_HOST_PATTERN = /^(127\.0\.0\.1|localhost)(:\d+)?$/i;
const SERVED_FOLDERS = [...LOCAL_RESOURCE_FOLDERS.map(([, folder]) => folder), TEMP_SUB_PATH_ENUM.LECTURE];
const LAST_PORT = 65_535;
const RESTART_DELAY_MS = 200;
/** Neither browsers nor Node open a connection to this port. */
const UNREACHABLE_PORT = 9;

export class LocalHttpServer {
  private defaultPort: number;
  private server: Server | undefined;

  constructor(
    private readonly root: string,
    firstPort = 8889,
  ) {
    this.defaultPort = firstPort;
  }

  initServer(): void {
    this.CreateHttpServer(this.defaultPort);
  }

  /** Each class begins with a fresh server. */
  serverRestart(): void {
    const { server } = this;
    if (!server) return void this.initServer();
    server.close(error => error && console.log('出问题', error));
    setTimeout(() => this.server === server && this.initServer(), RESTART_DELAY_MS).unref();
  }

  /** Ask for it before each use: the server moves on to the next port when this one is taken. */
  getDefaultPort(): number {
    return this.defaultPort;
  }

  /**
   * The port for requests to other hosts that are redirected to this server. While it doesn't run, they must fail: another
   * user's program could listen at the server's own port, and would get the student's session.
   */
  getSafePort(): number {
    return this.server?.listening ? this.getDefaultPort() : UNREACHABLE_PORT;
  }

  /** Whether the address is one of this server's. */
  serves({ host }: URL): boolean {
    return (
      Boolean(this.server?.listening) &&
      LOOPBACK_HOST_PATTERN.test(host) &&
      host.endsWith(`:${this.defaultPort}`)
    );
  }

  changeDefaultPort(): number {
    this.defaultPort += 1;
    return this.defaultPort;
  }

  CreateHttpServer(port: number): void {
    console.log(`开始尝试以端口号${port}开启本地代理`);
    const server = createServer((request, response) => {
      inBackground('local http server', serveFile(this.root, request, response));
    });
    server.on('error', (error: NodeJS.ErrnoException) => this.handleFailure(port, error));
    server.listen(port, LOOPBACK);
    this.server = server;
  }

  /** Tries the next port when this one can't be used. Later failures of a running server have other causes. */
  private handleFailure(port: number, error: NodeJS.ErrnoException): void {
    if (error.code !== 'EADDRINUSE' && error.code !== 'EACCES') return void console.log('端口', error);
    if (port >= LAST_PORT) return void console.log(`端口号${port}被占用，没有可用端口`, error);
    console.log(`端口号${port}被占用，尝试${port + 1}`);
    console.log('端口', error);
    this.CreateHttpServer(this.changeDefaultPort());
  }
}

async function serveFile(root: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = request.url ?? '/';
  for (const [name, value] of Object.entries(createCoursewareHeaders(url))) response.setHeader(name, value);
  const filePath =
    LOOPBACK_HOST_PATTERN.test(request.headers.host ?? '') && findFile(root, url.split('?', 1)[0]!);
  if (!filePath || !SERVED_FOLDERS.some(folder => isWithin(join(root, folder), filePath)))
    return void response.writeHead(404).end();
  const { size } = await stat(filePath);
  const range = readRange(request.headers.range, size);
  if (range === 'none') return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
  const { start, end } = range === 'all' ? { start: 0, end: size - 1 } : range;
  response.setHeader('Accept-Ranges', 'bytes').setHeader('Content-Length', end - start + 1);
  if (range === 'all') response.writeHead(200);
  else response.writeHead(206, { 'Content-Range': `bytes ${start}-${end}/${size}` });
  if (request.method === 'HEAD' || size === 0) return void response.end();
  // Players drop a connection whenever they seek.
  await pipeline(createReadStream(filePath, { start, end }), response).catch(() => response.destroy());
}

export const HttpServer = new LocalHttpServer(APP_USER_LOCAL_TEMP_PATH);
