/** Requests a file from a server, or the rest of one. */
import { pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { type Dispatcher, request as httpRequest } from 'undici';
import { redirectOf, redirectsNearby } from '../shell/network/redirects';
import '../shell/tools/address-order';
import { createDispatcher } from './dispatcher';
import { TransferError, type TransferRequest } from './transfer-records';

export interface FileResponse {
  /** Where in the file the body begins. */
  start: number;
  /** Bytes of the whole file, 0 when the server doesn't say. */
  total: number;
  disposition: string;
  validator?: string;
  /** Nothing when all of the file was there. */
  body?: Readable;
}

const DEFAULT_SILENCE_MS = 30_000;
const MAX_REFUSAL_LENGTH = 2000;
const CONTENT_RANGE = /^bytes (?:(\d+)-\d+|\*)\/(\d+|\*)$/;

/** Some servers pack their answers although they are asked not to. */
const UNPACKERS: Readonly<Record<string, () => NodeJS.ReadWriteStream & Readable>> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
};

const MAX_REDIRECTS = 10;
/** These headers are for the first host only. */
const SECRET_HEADERS = /^(cookie|authorization)$/i;

const dispatcher = createDispatcher();

/**
 * Requests a file of which `existingBytes` are on the disk already. A server that can't go on from them sends it whole.
 */
export async function requestFile(
  request: TransferRequest,
  existingBytes: number,
  signal: AbortSignal,
): Promise<FileResponse> {
  const { statusCode, headers, body } = await send(request, existingBytes, signal);
  const headerOf = (name: string) => [headers[name]].flat()[0] ?? '';
  const fileInfo = {
    disposition: headerOf('content-disposition'),
    // A weak ETag doesn't promise the same bytes.
    validator: [headerOf('etag'), headerOf('last-modified')].find(text => text && !text.startsWith('W/')),
  };
  const createUnpacker = UNPACKERS[headerOf('content-encoding').toLowerCase()];
  if (statusCode === 200 && createUnpacker) {
    // The sizes in the headers are those of the packed file, so they can't be used.
    const unpackedBody = pipeline(body, createUnpacker(), () => {}) as Readable;
    return { disposition: fileInfo.disposition, start: 0, total: 0, body: unpackedBody };
  }
  if (statusCode === 200) return { ...fileInfo, start: 0, total: Number(headerOf('content-length')), body };
  const [, start = -1, total = 0] = CONTENT_RANGE.exec(headerOf('content-range')) ?? [];
  if (statusCode === 206 && Number(start) === existingBytes && !createUnpacker) {
    return { ...fileInfo, start: existingBytes, total: Number(total) || 0, body };
  }
  if (existingBytes === 0) throw await readRefusal(statusCode, body);
  body.on('error', () => {}).destroy();
  // Nothing is missing: an earlier client ended after the last byte, but before it gave the file its final name.
  if (statusCode === 416 && Number(total) === existingBytes)
    return { ...fileInfo, start: existingBytes, total: existingBytes };
  return requestFile(request, 0, signal);
}

/** Sends the request, also to wherever redirects lead. */
async function send(
  request: TransferRequest,
  existingBytes: number,
  signal: AbortSignal,
): Promise<Dispatcher.ResponseData> {
  const { silenceLimit, validator } = request;
  const silenceLimitMs = silenceLimit || DEFAULT_SILENCE_MS;
  const rangeHeaders = { range: `bytes=${existingBytes}-`, ...(validator && { 'if-range': validator }) };
  let headers: Record<string, string> = {
    ...request.headers,
    'accept-encoding': 'identity',
    ...(existingBytes > 0 && rangeHeaders),
  };
  let url = new URL(request.url);
  for (let redirectCount = 0; ; redirectCount += 1) {
    if (request.isHttpsOnly && url.protocol !== 'https:')
      throw new TransferError('refused', 'the file does not come over https');
    const response = await httpRequest(url, {
      dispatcher,
      headers,
      headersTimeout: silenceLimitMs,
      bodyTimeout: silenceLimitMs,
      signal,
    });
    const redirectUrl = redirectOf(response.statusCode, [response.headers.location].flat()[0], url);
    if (!redirectUrl || redirectCount === MAX_REDIRECTS) return response;
    // Not awaited: the body of a redirect may never end.
    response.body.dump();
    // Pages can read what is downloaded for them. A redirect must not give them access to programs on this computer or
    // its network, which trust everyone who can reach them.
    if (await redirectsNearby(request.url, redirectUrl.href))
      throw new TransferError('refused', 'the file comes from a program nearby');
    if (redirectUrl.origin !== url.origin)
      headers = Object.fromEntries(Object.entries(headers).filter(([name]) => !SECRET_HEADERS.test(name)));
    url = redirectUrl;
  }
}

async function readRefusal(status: number, body: Dispatcher.ResponseData['body']): Promise<TransferError> {
  let text = '';
  try {
    for await (const piece of body.setEncoding('utf8')) {
      text += piece;
      if (text.length > MAX_REFUSAL_LENGTH) break;
    }
  } catch {
    // What has come until then is enough.
  }
  return new TransferError('refused', `Response status was ${status}`, text.slice(0, MAX_REFUSAL_LENGTH));
}
