/** Asks a server for a file, or for the rest of one. */
import { pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { Agent, request as ask, type Dispatcher, interceptors } from 'undici';
import { isNearby } from '../shell/network/nearby-hosts';
import '../shell/tools/address-order';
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

const agent = new Agent().compose(interceptors.redirect({ maxRedirections: 10 }));

/** Requests a file of which `present` bytes are there already. A server that can't go on from them sends it whole. */
export async function openAnswer(
  request: TransferRequest,
  present: number,
  signal: AbortSignal,
): Promise<Answer> {
  const { statusCode, headers, body, context } = await send(request, present, signal);
  const fault = faultOf(context, request);
  if (fault) {
    body.on('error', () => {}).destroy();
    throw new TransferError('refused', fault);
  }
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

/**
 * Why the file must not be used. The context has all addresses that have answered, from the first redirect to the file.
 */
function faultOf(context: object, { onlyHttps, url }: TransferRequest): string | undefined {
  const { history = [] } = context as { history?: URL[] };
  const isSafe = history.length > 0 && history.every(({ protocol }) => protocol === 'https:');
  if (onlyHttps && !isSafe) return 'the file does not come over https';
  // Pages can read what is downloaded for them. A redirect must not give them access to programs on this computer or
  // its network, which trust everyone who can reach them.
  return history.some(isNearby) && !isNearby(url) ? 'the file comes from a program nearby' : undefined;
}

function send(
  { url, headers, silence, validator }: TransferRequest,
  present: number,
  signal: AbortSignal,
): Promise<Dispatcher.ResponseData> {
  const limit = silence || DEFAULT_SILENCE_MS;
  const range = { range: `bytes=${present}-`, ...(validator && { 'if-range': validator }) };
  return ask(url, {
    dispatcher: agent,
    headers: { ...headers, 'accept-encoding': 'identity', ...(present > 0 && range) },
    headersTimeout: limit,
    bodyTimeout: limit,
    signal,
  });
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
