/**
 * Serves downloaded courseware to online pages over loopback: the request chain sends their requests here. Stands on
 * the first free port from 8889 on.
 */
import { createReadStream, type Stats, statSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { inBackground } from '../base/background';
import { APP_USER_LOCAL_TEMP_PATH } from '../config';
import { coursewareHeaders, findFile } from './local-files';

const LOOPBACK = '127.0.0.1';
const LAST_PORT = 65_535;
const RESTART_DELAY = 200;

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
    if (!this.server) return this.initServer();
    const { server } = this;
    try {
      server.close();
    } catch (error) {
      console.log('出问题', error);
      return this.initServer();
    }
    setTimeout(() => this.server === server && this.initServer(), RESTART_DELAY).unref();
  }

  /** Changes when a port is taken, so it is asked for each redirect. */
  getDefaultPort(): number {
    return this.defaultPort;
  }

  changeDefaultPort(): number {
    this.defaultPort += 1;
    return this.defaultPort;
  }

  CreateHttpServer(port: number): void {
    console.log(`开始尝试以端口号${port}开启本地代理`);
    const server = createServer((request, response) => {
      inBackground('local http server', answer(this.root, request, response));
    });
    server.on('error', (error: NodeJS.ErrnoException) => this.handleFailure(port, error));
    server.listen(port, LOOPBACK);
    this.server = server;
  }

  /** Only a port that cannot be had is worth another one; later failures of a running server are not its port's. */
  private handleFailure(port: number, error: NodeJS.ErrnoException): void {
    if (error.code !== 'EADDRINUSE' && error.code !== 'EACCES') return console.log('端口', error);
    if (port >= LAST_PORT) return console.log(`端口号${port}被占用，没有可用端口`, error);
    console.log(`端口号${port}被占用，尝试${port + 1}`);
    console.log('端口', error);
    this.CreateHttpServer(this.changeDefaultPort());
  }
}

async function answer(root: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = request.url ?? '/';
  for (const [name, value] of Object.entries(coursewareHeaders(url))) response.setHeader(name, value);
  const file = findFile(root, url.split('?', 1)[0]!);
  if (!file) {
    response.writeHead(404).end();
    return;
  }
  const part = partAsked(request.headers.range, statSync(file));
  response.writeHead(part.status, part.headers);
  if (request.method === 'HEAD' || part.status === 416) response.end();
  // Players drop a connection whenever they seek.
  else await pipeline(createReadStream(file, part), response).catch(() => response.destroy());
}

interface FilePart {
  status: number;
  headers: Record<string, string | number>;
  start?: number;
  end?: number;
}

/** Players seek by asking for a part of the file. Several parts at once are answered with the whole file. */
function partAsked(range: string | undefined, { size }: Stats): FilePart {
  const whole = { status: 200, headers: { 'Accept-Ranges': 'bytes', 'Content-Length': size } };
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  if (!from && !to) return whole;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  if (start > end) return { status: 416, headers: { 'Content-Range': `bytes */${size}` } };
  return {
    status: 206,
    headers: { 'Content-Range': `bytes ${start}-${end}/${size}`, 'Content-Length': end - start + 1 },
    start,
    end,
  };
}

export const HttpServer = new LocalHttpServer(APP_USER_LOCAL_TEMP_PATH);
