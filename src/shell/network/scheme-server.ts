import { randomBytes } from 'node:crypto';
import { createReadStream, ReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { SchemeStream } from '../types';
import { readRange } from './byte-range';
import type { SchemeAnswer } from './schemes';

const PIECE_SIZE = 256 * 1024;
const MAX_ADDRESS_BYTES = 1024 * 1024;

/**
 * A loopback server from which the engine reads the bodies of the client's own addresses. It can seek in them, and they
 * don't hold up its control pipe. The secret path keeps other programs and pages out.
 */
export class SchemeServer {
  private readonly secret = randomBytes(24).toString('base64url');
  private readonly server: Server;
  private port = 0;

  constructor(private readonly findAnswer: (address: string) => Promise<SchemeAnswer>) {
    this.server = createServer({ maxHeaderSize: MAX_ADDRESS_BYTES }, (request, response) => {
      this.serve(request, response).catch(error => {
        // A page that goes away in the middle is no fault.
        if (!response.destroyed && !response.headersSent) response.writeHead(500).end();
        else response.destroy();
        if ((error as NodeJS.ErrnoException).code !== 'ERR_STREAM_PREMATURE_CLOSE') {
          console.error('an address of the client could not be served:', error);
        }
      });
    });
  }

  /** Settles with the port. */
  async start(): Promise<number> {
    if (this.port) return this.port;
    await new Promise<void>((resolve, reject) => {
      this.server.once('error', reject);
      this.server.listen(0, '127.0.0.1', resolve);
    });
    this.port = (this.server.address() as AddressInfo).port;
    // The client may end while an answer is on its way.
    this.server.unref();
    return this.port;
  }

  stop(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  /** Where the engine finds the body of an address that the client itself answers. */
  bodyUrlOf(address: string): string {
    return `http://127.0.0.1:${this.port}/${this.secret}/${Buffer.from(address).toString('base64url')}`;
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, secret, address = ''] = (request.url ?? '').split('/');
    const answer =
      secret === this.secret ? await this.findAnswer(Buffer.from(address, 'base64url').toString()) : null;
    if (answer === null) response.writeHead(404).end();
    else if ('path' in answer) await sendFile(request, response, answer.path, {});
    else await sendStream(request, response, answer);
  }
}

async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  headers: Record<string, string>,
): Promise<void> {
  const stats = await stat(path).catch(() => null);
  if (!stats?.isFile()) return void response.writeHead(404).end();
  // Its long list of types would hold up the client's start.
  const { default: mime } = await import('mime');
  const commonHeaders = {
    'content-type': mime.getType(path) ?? 'application/octet-stream',
    // A cached copy would be no faster: the engine's cache lies on the same disk.
    'cache-control': 'no-store',
    'accept-ranges': 'bytes',
    ...headers,
  };
  const range = readRange(request.headers.range, stats.size);
  if (range === 'none') {
    return void response.writeHead(416, { 'content-range': `bytes */${stats.size}` }).end();
  }
  const { start, end } = range === 'all' ? { start: 0, end: stats.size - 1 } : range;
  const rangeHeaders = range === 'all' ? {} : { 'content-range': `bytes ${start}-${end}/${stats.size}` };
  response.writeHead(range === 'all' ? 200 : 206, {
    ...commonHeaders,
    ...rangeHeaders,
    'content-length': end - start + 1,
  });
  if (request.method === 'HEAD' || stats.size === 0) return void response.end();
  await pipeline(createReadStream(path, { start, end, highWaterMark: PIECE_SIZE }), response);
}

async function sendStream(
  request: IncomingMessage,
  response: ServerResponse,
  { status = 200, headers, data }: SchemeStream,
): Promise<void> {
  // Header values may hold paths of any language.
  const escapeValue = (value: string) => value.replace(/[^\t\x20-\x7e]+/g, encodeURIComponent);
  const escapedHeaders = Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), escapeValue(value)]),
  );
  // A stream of a whole file is served as that file, so that ranges work.
  if (data instanceof ReadStream && typeof data.path === 'string' && status === 200) {
    data.on('error', () => {}).destroy();
    return sendFile(request, response, data.path, escapedHeaders);
  }
  const body = typeof data === 'string' || data instanceof Uint8Array ? Buffer.from(data) : null;
  response.writeHead(status, { ...escapedHeaders, ...(body && { 'content-length': body.length }) });
  if (request.method === 'HEAD') return void response.end();
  await pipeline(body ? Readable.from([body]) : (data as NodeJS.ReadableStream), response);
}
