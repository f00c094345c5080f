import { subscribe } from 'node:diagnostics_channel';
import type { Socket } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import '../tools/address-order';
import { ShellError } from '../tools/errors';
import { isInNetwork } from '../tools/in-network';
import type { HttpRequest, HttpResponse, RequestDetails } from '../types';
import type { AddressMap } from './address-map';
import type { CookieStore } from './cookie-store';
import type { HookChain } from './hook-chain';
import { redirectOf, redirectsNearby } from './redirects';
import { withSystemAuthorities } from './system-authorities';

export interface HttpClientParts {
  map: AddressMap;
  hooks: HookChain;
  cookies: CookieStore;
  bodyUrlOf(address: string): Promise<string>;
  getUserAgent(): string;
}

const MAX_REDIRECTS = 20;
/** The longest answer that is read whole. A packed one of a megabyte could fill the memory. */
const MAX_ANSWER_BYTES = 128 * 1024 * 1024;
/** How often a request is repeated: so many idle connections to one service may have been closed at the same time. */
const MAX_REPEATS = 5;

/**
 * Settled when `fetch` uses HTTP/1.1. Since Node 26 it would use HTTP/2, where `isStaleConnection` doesn't recognise a
 * connection that the service has closed: whatever is sent at that moment would be lost. The library that changes this is
 * large, and would hold up every start, so older versions of Node do without it. They load it only if `NODE_USE_ENV_PROXY`
 * is set, because it also has `fetch` ignore that proxy: pages ignore it, too, and it can't reach the client's own server.
 */
const whenHttp1Ready =
  Number.parseInt(process.versions.node, 10) < 26 && !process.env.NODE_USE_ENV_PROXY
    ? undefined
    : // A bundled CommonJS package has its default export only.
      import('undici').then(({ default: { Agent, setGlobalDispatcher } }) =>
        setGlobalDispatcher(new Agent({ allowH2: false })),
      );

// Adds to a connection's error how many bytes have come over it, for `isStaleConnection`. When the connection was closed
// the error says so already, but not when it was reset.
subscribe('undici:client:connected', message => {
  const { socket } = message as { socket: Socket };
  socket.on('error', error => Object.assign(error, { socket: { bytesRead: socket.bytesRead } }));
});

interface Hop {
  url: string;
  method: string;
  headers: Record<string, string>;
  body: HttpRequest['body'];
}

/** The main process's own requests: the same hooks and the same cookies as those of pages. */
export class HttpClient {
  private lastId = 0;

  constructor(private readonly parts: HttpClientParts) {}

  async request(request: HttpRequest): Promise<HttpResponse> {
    this.lastId += 1;
    const id = `main-${this.lastId}`;
    const signal = createSignal(request);
    let hop: Hop = {
      url: request.url,
      method: request.method?.toUpperCase() ?? 'GET',
      headers: toLowerCaseNames(request.headers ?? {}),
      body: request.body,
    };
    for (let redirectCount = 0; redirectCount <= MAX_REDIRECTS; redirectCount += 1) {
      const details = detailsOf(id, hop);
      const hookDecision = await this.parts.hooks.runRequestHooks(details, hop.headers);
      if (hookDecision.cancel) throw this.reportFailure(details, 'net::ERR_BLOCKED_BY_CLIENT');
      if (hookDecision.redirectURL) {
        hop = { ...hop, url: hookDecision.redirectURL };
        continue;
      }
      const headers = toLowerCaseNames(hookDecision.requestHeaders ?? hop.headers);
      const response = await this.send({ ...hop, headers }, details, mayUseCookies(request, hop.url), signal);
      const next = nextHopOf(hop, response);
      // A far host may not redirect to a program nearby: a page may have asked, and would read the answer.
      if (next && (await redirectsNearby(hop.url, next.url)))
        throw this.reportFailure(details, 'net::ERR_UNSAFE_REDIRECT');
      if (!next) {
        this.parts.hooks.reportCompletion(details, response.status, false);
        return toHttpResponse(response, hop.url);
      }
      await response.body?.cancel();
      hop = next;
    }
    throw this.reportFailure(detailsOf(id, hop), 'net::ERR_TOO_MANY_REDIRECTS');
  }

  private async send(
    hop: Hop,
    details: RequestDetails,
    usesCookies: boolean,
    signal: AbortSignal | undefined,
  ): Promise<Response> {
    const { map, cookies, hooks } = this.parts;
    const isClientAddress = map.isClientAddress(hop.url);
    const hasCookies = usesCookies && !isClientAddress && cookies.isReady;
    const headers: Record<string, string> = { 'user-agent': this.parts.getUserAgent(), ...hop.headers };
    const cookie = hasCookies
      ? joinCookies(headers.cookie ?? '', await cookies.createHeader(hop.url))
      : headers.cookie;
    // `fetch` takes one letter for each byte, and pages also write Chinese letters into cookies.
    if (cookie) headers.cookie = Buffer.from(cookie).toString('latin1');
    let response: Response;
    try {
      const url = isClientAddress ? await this.parts.bodyUrlOf(map.fromEngine(hop.url)) : hop.url;
      const { method, body } = hop;
      const init: RequestInit = { method, headers, body: body as BodyInit, redirect: 'manual', signal };
      response = await withSystemAuthorities(() => fetchWithRepeats(url, init));
    } catch (cause) {
      throw this.reportFailure(details, errorNameOf(cause), cause);
    }
    const lines = await hooks.decideCookies(details, response.status, toHeaderLists(response));
    if (hasCookies && lines.length > 0)
      await cookies.storeLines(lines, hop.url, response.headers.get('date') ?? undefined);
    return response;
  }

  private reportFailure(details: RequestDetails, error: string, cause?: unknown): ShellError {
    this.parts.hooks.reportFailure(details, error, false);
    const kind = error === 'net::ERR_TIMED_OUT' ? 'timeout' : 'refused';
    // Error messages are logged, and the query of an address may contain a secret.
    const [path] = details.url.split(/[?#]/);
    return new ShellError(kind, `${error}: ${path}`, { cause, url: details.url });
  }
}

/**
 * Sends a request, and repeats it when its connection turns out to be closed. Services close connections that were
 * idle for some seconds, and a busy client may notice that only after it has sent the next request. That request has
 * reached nobody, so it can be repeated, as the engine does for pages.
 */
async function fetchWithRepeats(url: string, request: RequestInit): Promise<Response> {
  await whenHttp1Ready;
  for (let repeatsLeft = MAX_REPEATS; ; repeatsLeft -= 1) {
    try {
      return await fetch(url, request);
    } catch (error) {
      if (repeatsLeft === 0 || !isStaleConnection(error)) throw error;
      // Lets the client notice other connections that have been closed as well.
      await nextTurn();
    }
  }
}

/** How a connection ends that the service, or a router on the way, has given up. */
const CLOSED_CONNECTION_CODES = ['UND_ERR_SOCKET', 'ECONNRESET', 'ECONNABORTED', 'EPIPE'];

/** The connection had carried answers before, and ended without one to this request. */
function isStaleConnection(error: unknown): boolean {
  const { cause } = error as { cause?: { code?: string; socket?: { bytesRead?: number } } };
  return CLOSED_CONNECTION_CODES.includes(cause?.code ?? '') && Boolean(cause?.socket?.bytesRead);
}

function detailsOf(id: string, { url, method, headers }: Hop): RequestDetails {
  const referrer = headers.referer ?? '';
  return { id, url, method, resourceType: 'other', referrer, page: null, frame: null, timestamp: Date.now() };
}

const mayUseCookies = ({ cookies = true }: HttpRequest, url: string): boolean =>
  typeof cookies === 'function' ? cookies(url) : cookies;

function createSignal({ timeout, signal }: HttpRequest): AbortSignal | undefined {
  if (!timeout) return signal;
  const timeoutSignal = AbortSignal.timeout(timeout);
  return signal ? AbortSignal.any([signal, timeoutSignal]) : timeoutSignal;
}

const toLowerCaseNames = (headers: Record<string, string>): Record<string, string> =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

function toHeaderLists(response: Response): Record<string, string[]> {
  const lists = Object.fromEntries([...response.headers].map(([name, value]) => [name, [value]]));
  const cookies = response.headers.getSetCookie();
  return cookies.length > 0 ? { ...lists, 'set-cookie': cookies } : lists;
}

/** Joins two "Cookie" headers. If both have a cookie of the same name, the newer one counts. */
export function joinCookies(olderHeader: string, newerHeader: string): string {
  const splitPairs = (text: string) =>
    text
      .split(';')
      .map(pair => pair.trim())
      .filter(Boolean);
  const nameOf = (pair: string) => pair.split('=', 1)[0];
  const newerPairs = splitPairs(newerHeader);
  const names = new Set(newerPairs.map(nameOf));
  return [...newerPairs, ...splitPairs(olderHeader).filter(pair => !names.has(nameOf(pair)))].join('; ');
}

/** Where a redirect leads, or nothing for a last answer. */
function nextHopOf(hop: Hop, { status, headers }: Pick<Response, 'status' | 'headers'>): Hop | null {
  const target = redirectOf(status, headers.get('location'), hop.url);
  if (!target) return null;
  // Some servers lead to their plain http address. There anybody in the same network could answer, also with request rules that
  // send the student's pages to him.
  if (hop.url.startsWith('https:')) target.protocol = 'https:';
  const url = target.href;
  const { authorization: _secret, cookie: _cookies, ...publicHeaders } = hop.headers;
  // Cookies and authorization are for the first host only.
  const isSameOrigin = target.origin === new URL(hop.url).origin;
  const nextHeaders = isSameOrigin ? hop.headers : publicHeaders;
  const becomesGet = status === 303 ? hop.method !== 'HEAD' : status < 303 && hop.method === 'POST';
  if (!becomesGet) return { ...hop, url, headers: nextHeaders };
  const { 'content-type': _type, 'content-length': _length, ...headersWithoutBody } = nextHeaders;
  return { url, method: 'GET', headers: headersWithoutBody, body: undefined };
}

async function readBody(response: Response): Promise<Uint8Array> {
  const body = response.body as AsyncIterable<Uint8Array> | null;
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of body ?? []) {
    length += piece.length;
    if (length > MAX_ANSWER_BYTES) throw new ShellError('refused', 'the answer is too long');
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

function toHttpResponse(response: Response, url: string): HttpResponse {
  const readText = async () => new TextDecoder().decode(await readBody(response));
  return {
    status: response.status,
    ok: response.ok,
    headers: Object.fromEntries(response.headers),
    url,
    body: response.body,
    text: readText,
    json: async () => JSON.parse(await readText()),
    bytes: () => readBody(response),
  };
}

const ERROR_NAMES: Record<string, string> = {
  ENOTFOUND: 'NAME_NOT_RESOLVED',
  EAI_AGAIN: 'NAME_NOT_RESOLVED',
  ECONNREFUSED: 'CONNECTION_REFUSED',
  ECONNRESET: 'CONNECTION_RESET',
  UND_ERR_SOCKET: 'CONNECTION_CLOSED',
  ETIMEDOUT: 'CONNECTION_TIMED_OUT',
  UND_ERR_CONNECT_TIMEOUT: 'CONNECTION_TIMED_OUT',
  ENETUNREACH: 'INTERNET_DISCONNECTED',
  EHOSTUNREACH: 'ADDRESS_UNREACHABLE',
  ERR_INVALID_URL: 'INVALID_URL',
};

/** The engine's names for what went wrong, as the hooks know them from pages. */
function errorNameOf(error: unknown): string {
  const { name, cause, code } = error as { name?: string; code?: string; cause?: { code?: string } };
  if (name === 'TimeoutError') return 'net::ERR_TIMED_OUT';
  if (name === 'AbortError') return 'net::ERR_ABORTED';
  const reason = cause?.code ?? code ?? '';
  if (String(cause).includes('bad port')) return 'net::ERR_UNSAFE_PORT';
  if (/CERT|SELF_SIGNED|UNABLE_TO_VERIFY/.test(reason)) return 'net::ERR_CERT_AUTHORITY_INVALID';
  const engineName = ERROR_NAMES[reason] ?? 'FAILED';
  // Without a network no name can be resolved, so the missing network is reported instead.
  return `net::ERR_${engineName === 'NAME_NOT_RESOLVED' && !isInNetwork() ? 'INTERNET_DISCONNECTED' : engineName}`;
}
