/** Asks a server for a file, or for the rest of one. */
import { pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { request as ask, type Dispatcher } from 'undici';
import { comesNear, redirectOf } from '../shell/network/redirects';
import '../shell/tools/address-order';
import { connections } from './connections';
import { TransferError, type TransferRequest } from './transfer-records';

export interface Answer {
  /** Where in the file the body begins. */
  from: number;
  /** Bytes of the whole file, 0 when the server doesn't say. */
  total: number;
  disposition: string;
  validator?: string;
  /** Nothing when all of the file was there. */
  body?: Readable;
}

const DEFAULT_SILENCE_MS = 30_000;
const LONGEST_REFUSAL = 2000;
const CONTENT_RANGE = /^bytes (?:(\d+)-\d+|\*)\/(\d+|\*)$/;

/** Some servers pack their answers although they are asked not to. */
const UNPACKERS: Readonly<Record<string, () => NodeJS.ReadWriteStream & Readable>> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
};

const MOST_REDIRECTS = 10;
/** These headers are for the first host only. */
const SECRET = /^(cookie|authorization)$/i;

const dispatcher = connections();

/** Requests a file of which `present` bytes are there already. A server that can't go on from them sends it whole. */
export async function openAnswer(
  request: TransferRequest,
  present: number,
  signal: AbortSignal,
): Promise<Answer> {
  const { statusCode, headers, body } = await send(request, present, signal);
  const header = (name: string) => [headers[name]].flat()[0] ?? '';
  const facts = {
    disposition: header('content-disposition'),
    // A weak ETag doesn't promise the same bytes.
    validator: [header('etag'), header('last-modified')].find(text => text && !text.startsWith('W/')),
  };
  const unpack = UNPACKERS[header('content-encoding').toLowerCase()];
  if (statusCode === 200 && unpack) {
    // The sizes in the headers are those of the packed file, so they can't be used.
    const unpacked = pipeline(body, unpack(), () => {}) as Readable;
    return { disposition: facts.disposition, from: 0, total: 0, body: unpacked };
  }
  if (statusCode === 200) return { ...facts, from: 0, total: Number(header('content-length')), body };
  const [, from = -1, total = 0] = CONTENT_RANGE.exec(header('content-range')) ?? [];
  if (statusCode === 206 && Number(from) === present && !unpack) {
    return { ...facts, from: present, total: Number(total) || 0, body };
  }
  if (present === 0) throw await refusal(statusCode, body);
  body.on('error', () => {}).destroy();
  // Nothing is missing: an earlier client ended after the last byte, but before it gave the file its final name.
  if (statusCode === 416 && Number(total) === present) return { ...facts, from: present, total: present };
  return openAnswer(request, 0, signal);
}

/** Sends the request, also to wherever redirects lead. */
async function send(
  request: TransferRequest,
  present: number,
  signal: AbortSignal,
): Promise<Dispatcher.ResponseData> {
  const { silence, validator } = request;
  const limit = silence || DEFAULT_SILENCE_MS;
  const range = { range: `bytes=${present}-`, ...(validator && { 'if-range': validator }) };
  let headers: Record<string, string> = {
    ...request.headers,
    'accept-encoding': 'identity',
    ...(present > 0 && range),
  };
  let url = new URL(request.url);
  for (let redirects = 0; ; redirects += 1) {
    if (request.onlyHttps && url.protocol !== 'https:')
      throw new TransferError('refused', 'the file does not come over https');
    const answer = await ask(url, {
      dispatcher,
      headers,
      headersTimeout: limit,
      bodyTimeout: limit,
      signal,
    });
    const next = redirectOf(answer.statusCode, [answer.headers.location].flat()[0], url);
    if (!next || redirects === MOST_REDIRECTS) return answer;
    // Not awaited: the body of a redirect may never end.
    answer.body.dump();
    // Pages can read what is downloaded for them. A redirect must not give them access to programs on this computer or
    // its network, which trust everyone who can reach them.
    if (await comesNear(request.url, next.href))
      throw new TransferError('refused', 'the file comes from a program nearby');
    if (next.origin !== url.origin)
      headers = Object.fromEntries(Object.entries(headers).filter(([name]) => !SECRET.test(name)));
    url = next;
  }
}

async function refusal(status: number, body: Dispatcher.ResponseData['body']): Promise<TransferError> {
  let text = '';
  try {
    for await (const piece of body.setEncoding('utf8')) {
      text += piece;
      if (text.length > LONGEST_REFUSAL) break;
    }
  } catch {
    // What has come until then is enough.
  }
  return new TransferError('refused', `Response status was ${status}`, text.slice(0, LONGEST_REFUSAL));
}
