import type { RequestDetails, RequestHooks } from '../types';
import { resolvesNearby } from './nearby-hosts';

type Handler<Name extends keyof RequestHooks> = NonNullable<Parameters<RequestHooks[Name]>[0]>;
type Handlers = {
  [Name in keyof RequestHooks]: Handler<Name>;
};

/** What becomes of a request after the first two stages. */
export interface HookDecision {
  cancel?: boolean;
  /** As the client writes it. */
  redirectURL?: string;
  /** Set only where a hook changed them. */
  requestHeaders?: Record<string, string>;
  /**
   * The connection's own address has to be checked, too: the name may resolve to another one after the lookup (DNS
   * rebinding).
   */
  refuseNearby?: boolean;
}

/** Runs the client's hooks for every request, whether a page sends it or the main process. */
export class HookChain implements RequestHooks {
  private readonly handlers: Partial<Handlers> = {};

  onBeforeRequest(handler: Handler<'onBeforeRequest'> | null): void {
    this.handlers.onBeforeRequest = handler ?? undefined;
  }
  onBeforeSendHeaders(handler: Handler<'onBeforeSendHeaders'> | null): void {
    this.handlers.onBeforeSendHeaders = handler ?? undefined;
  }
  onHeadersReceived(handler: Handler<'onHeadersReceived'> | null): void {
    this.handlers.onHeadersReceived = handler ?? undefined;
  }
  onCompleted(handler: Handler<'onCompleted'> | null): void {
    this.handlers.onCompleted = handler ?? undefined;
  }
  onFailed(handler: Handler<'onFailed'> | null): void {
    this.handlers.onFailed = handler ?? undefined;
  }

  async runRequestHooks(details: RequestDetails, headers: Record<string, string>): Promise<HookDecision> {
    const requestAnswer = await this.runHook('onBeforeRequest', details);
    if (requestAnswer?.cancel) return { cancel: true };
    if (requestAnswer?.redirectURL && requestAnswer.redirectURL !== details.url)
      return { redirectURL: requestAnswer.redirectURL };
    const refuseNearby = requestAnswer?.refuseNearby;
    if (refuseNearby && (await resolvesNearby(details.url))) return { cancel: true };
    const headersAnswer = await this.runHook('onBeforeSendHeaders', {
      ...details,
      requestHeaders: { ...headers },
    });
    return {
      cancel: headersAnswer?.cancel,
      requestHeaders: headersAnswer?.requestHeaders,
      refuseNearby,
    };
  }

  /** The "Set-Cookie" lines of an answer that are stored, after the hook has had the chance to change them. */
  async decideCookies(
    details: RequestDetails,
    status: number,
    responseHeaders: Record<string, string[]>,
  ): Promise<string[]> {
    const answer = await this.runHook('onHeadersReceived', { ...details, status, responseHeaders });
    return answer?.setCookie ?? responseHeaders['set-cookie'] ?? [];
  }

  reportCompletion(details: RequestDetails, status: number, fromCache: boolean): void {
    this.runHook('onCompleted', { ...details, status, fromCache });
  }

  reportFailure(details: RequestDetails, error: string, fromCache: boolean): void {
    this.runHook('onFailed', { ...details, error, fromCache });
  }

  /** A hook that fails leaves the request as it is: every request is answered. */
  private async runHook<Name extends keyof Handlers>(
    stage: Name,
    details: Parameters<Handlers[Name]>[0],
  ): Promise<Awaited<ReturnType<Handlers[Name]>> | undefined> {
    const handler = this.handlers[stage] as ((d: typeof details) => ReturnType<Handlers[Name]>) | undefined;
    try {
      return await handler?.(details);
    } catch (error) {
      console.error(`the request hook ${stage} failed for ${details.url}:`, error);
      return undefined;
    }
  }
}
