import type { EngineSession } from '../engine/session';
import { keepLatest } from '../tools/keep-latest';
import type { RequestDetails } from '../types';
import type { CookieStore } from './cookie-store';
import { joinCookies } from './http-client';

/** A request that a hook has sent to another address. */
interface Move {
  host: string;
  isSecure: boolean;
  /** The headers that identify the student. */
  identityHeaders?: Record<string, string>;
}

/**
 * Keeps the student signed in where a hook sends a request to another host: the engine doesn't pass on the headers that
 * identify him.
 */
export class MovedRequests {
  private readonly moves = new Map<string, Move>();

  constructor(private readonly cookies: Pick<CookieStore, 'createHeader'>) {}

  follow(session: EngineSession): void {
    session.on('Network.loadingFinished', ({ requestId }) => this.moves.delete(requestId));
    session.on('Network.loadingFailed', ({ requestId }) => this.moves.delete(requestId));
  }

  /** Called when a hook sends the request, which has these headers, to another address. */
  async add(request: RequestDetails, headers: Record<string, string>, address: string): Promise<void> {
    const identityHeaders = await this.readIdentityHeaders(request, headers);
    const { host, protocol } = new URL(address);
    // Within a host, no cookies are carried along, because an answer may end the session and redirect. `addHostCookies` reads
    // the present ones for each request.
    if (identityHeaders?.Cookie && host === new URL(request.url).host) identityHeaders.Cookie = '';
    keepLatest(this.moves, request.id, { host, isSecure: protocol === 'https:', identityHeaders });
  }

  /**
   * The headers that identify the student in this request. A call that a rule moves to another host of the service
   * still needs them.
   */
  private async readIdentityHeaders(
    { url, resourceType }: RequestDetails,
    headers: Record<string, string>,
  ): Promise<Record<string, string> | undefined> {
    const isCall = resourceType === 'xhr' || resourceType === 'mainFrame' || resourceType === 'subFrame';
    const cookie = isCall && (await this.cookies.createHeader(url));
    return cookie ? { ...pickAuthorization(headers), Cookie: cookie } : pickAuthorization(headers);
  }

  /**
   * How the request came to this host, if a hook has moved it here. That holds while the host redirects it to itself.
   * `lastId` is the id that it had before it was redirected.
   */
  takeMove({ id, url }: RequestDetails, lastId: string): Move | undefined {
    const move = this.moves.get(lastId);
    this.moves.delete(lastId);
    const { host, protocol } = new URL(url);
    if (move?.host !== host) return undefined;
    this.moves.set(id, move);
    // Some servers lead to their plain http address, and from there back to https. On that way anybody in the same network
    // could read the session, so only the cookies of the plain address are sent.
    return move.isSecure && protocol === 'http:' ? { ...move, identityHeaders: { Cookie: '' } } : move;
  }

  /**
   * Joins the cookies that a moved request brings with those of its new host, which are newer. The engine adds none
   * to a request that already has a "Cookie" header.
   */
  async addHostCookies(movedCookies: string, url: string): Promise<string> {
    return joinCookies(movedCookies, await this.cookies.createHeader(url));
  }
}

function pickAuthorization(headers: Record<string, string>): Record<string, string> | undefined {
  const name = Object.keys(headers).find(key => key.toLowerCase() === 'authorization');
  return name === undefined ? undefined : { [name]: headers[name]! };
}
