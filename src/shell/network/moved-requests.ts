import type { EngineSession } from '../engine/session';
import { keepLatest } from '../tools/keep-latest';
import type { RequestDetails } from '../types';
import type { CookieStore } from './cookie-store';
import { joinCookies } from './http-client';

/** A request that a hook has sent to another address. */
interface Move {
  host: string;
  isSecure: boolean;
  authorization?: Record<string, string>;
  /** The address whose cookies come along. Pictures and the like bring none. */
  cookieUrl?: string;
}

/**
 * Keeps the student signed in where a hook sends a request to another address: the engine doesn't pass on the headers that
 * identify him.
 */
export class MovedRequests {
  private readonly moves = new Map<string, Move>();

  constructor(private readonly cookies: Pick<CookieStore, 'createHeader'>) {}

  follow(session: EngineSession): void {
    session.on('Network.loadingFinished', ({ requestId }) => this.moves.delete(requestId));
    session.on('Network.loadingFailed', ({ requestId }) => this.moves.delete(requestId));
  }

  /**
   * Called when a hook sends the request, which has these headers, to another address. A call that a rule moves to another
   * host of the service still needs the student's session.
   */
  add({ id, url, resourceType }: RequestDetails, headers: Record<string, string>, address: string): void {
    const { host, protocol } = new URL(address);
    const isCall = resourceType === 'xhr' || resourceType === 'mainFrame' || resourceType === 'subFrame';
    const authorization = pickAuthorization(headers);
    const move = {
      host,
      isSecure: protocol === 'https:',
      authorization,
      cookieUrl: isCall ? url : undefined,
    };
    keepLatest(this.moves, id, move);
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
    const isReadable = move.isSecure && protocol === 'http:';
    return isReadable ? { ...move, authorization: undefined, cookieUrl: move.cookieUrl && url } : move;
  }

  /**
   * The "Cookie" header of a moved request: the cookies that come along, replaced by those of the same names for its own
   * address. They are read for each request, because the last answer may have ended the session and redirected the request.
   */
  async readCookies(cookieUrl: string, url: string): Promise<string> {
    const ownCookies = await this.cookies.createHeader(url);
    if (new URL(cookieUrl).host === new URL(url).host) return ownCookies;
    return joinCookies(await this.cookies.createHeader(cookieUrl), ownCookies);
  }
}

function pickAuthorization(headers: Record<string, string>): Record<string, string> | undefined {
  const name = Object.keys(headers).find(key => key.toLowerCase() === 'authorization');
  return name === undefined ? undefined : { [name]: headers[name]! };
}
