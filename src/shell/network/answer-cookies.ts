import type { Protocol } from 'devtools-protocol';
import type { RequestDetails } from '../types';
import { endsCookie } from './cookie-rules';
import type { InterceptionParts } from './interception';

/** Stores the cookies of answers where the hooks have changed them, or the engine has blocked some. */
export class AnswerCookies {
  /**
   * Cookies on their way into the store: requests that leave now may need them. The service's requests wait for its own
   * only, since a stranger could send cookies without end.
   */
  private readonly pendingWrites = { ofService: Promise.resolve(), ofOthers: Promise.resolve() };

  constructor(private readonly parts: Pick<InterceptionParts, 'hooks' | 'cookies' | 'isTrustedUrl'>) {}

  /** Settles when the cookies that a request to this address may need are stored. */
  whenStored(url: string): Promise<void> {
    return this.pendingWrites[this.kindOf(url)];
  }

  async store(
    request: RequestDetails,
    wasSentWithCookies: boolean,
    event: Protocol.Network.ResponseReceivedExtraInfoEvent,
  ): Promise<void> {
    const headers = readHeaders(event.headers);
    const lines = await this.parts.hooks.decideCookies(request, event.statusCode, headers);
    const isBlocked = event.blockedCookies?.length > 0;
    // The engine has stored these cookies itself, unless a hook has changed them or the engine has blocked some.
    const isStoredByEngine = lines === headers['set-cookie'] && !isBlocked;
    if (lines.length === 0 || isStoredByEngine) return;
    // The engine ignores an answer's cookies if the page has left its own out. There a server often begins a new session,
    // which must not replace the student's.
    const mayBeIgnoredByEngine = !wasSentWithCookies && !isBlocked;
    await this.write(lines, request.url, headers, mayBeIgnoredByEngine);
  }

  /**
   * If a hook has moved the request from another host, deletes the cookies that the answer ends there, too. Otherwise, a session
   * that has ended would come along again with the next request.
   */
  async endForFirstHost(
    request: RequestDetails,
    firstUrl: string,
    event: Protocol.Network.ResponseReceivedExtraInfoEvent,
  ): Promise<void> {
    if (new URL(firstUrl).host === new URL(request.url).host) return;
    const headers = readHeaders(event.headers);
    const endLines =
      headers['set-cookie']?.filter(line => endsCookie(line, firstUrl, headers.date?.[0])) ?? [];
    if (endLines.length === 0) return;
    const firstRequest = { ...request, url: firstUrl };
    const changedHeaders = { ...headers, 'set-cookie': endLines };
    const lines = await this.parts.hooks.decideCookies(firstRequest, event.statusCode, changedHeaders);
    await this.write(lines, firstUrl, headers);
  }

  /** One after the other: of two answers the later one wins. */
  private async write(
    lines: string[],
    url: string,
    headers: Record<string, string[]>,
    onlyUpdate = false,
  ): Promise<void> {
    const kind = this.kindOf(url);
    this.pendingWrites[kind] = this.pendingWrites[kind]
      .then(() => this.parts.cookies.storeLines(lines, url, headers.date?.[0], onlyUpdate))
      .catch(() => {});
    await this.pendingWrites[kind];
  }

  private kindOf(url: string): 'ofService' | 'ofOthers' {
    return this.parts.isTrustedUrl(url) ? 'ofService' : 'ofOthers';
  }
}

/** The engine joins several headers of one name with line breaks. */
function readHeaders(headers: Record<string, string>): Record<string, string[]> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value.split('\n')]),
  );
}
