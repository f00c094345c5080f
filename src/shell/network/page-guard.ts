import { NEARBY_HOST } from './nearby-hosts';

/**
 * Two things pass no request hook, so they are guarded in the pages themselves. Sockets take the cookies of their host
 * along: pages that aren't the service's own get none to its hosts. Neither they nor pages from the disk get one to
 * programs nearby, which trust whoever reaches them. Service workers answer in place of the pages in their scope, and
 * without web security the engine takes them for any origin, or goes down over them: each page keeps to its own.
 */
export function pageGuard(schemes: readonly string[], domains: readonly string[]): string {
  // The development runner marks functions with this name.
  const given = [[...schemes, 'file'], domains, NEARBY_HOST.source].map(one => JSON.stringify(one));
  return `{ const __name = f => f; (${guardPage})(${given}); }`;
}

/**
 * Runs in pages and workers: uses nothing from this module. A page may change every function that it shares with this
 * one, so those needed later are taken before its first script runs, and lists are walked by number.
 */
function guardPage(schemes: string[], domains: string[], nearby: string): void {
  const { apply, construct } = Reflect;
  const { endsWith } = String.prototype;
  const { exec } = RegExp.prototype;
  const nearbyHost = new RegExp(nearby);
  const Address = URL;
  const partOf = (part: 'protocol' | 'hostname' | 'origin' | 'href') => {
    const { get } = Object.getOwnPropertyDescriptor(URL.prototype, part)!;
    return (url: URL): string => apply(get!, url, []);
  };
  const [protocolOf, hostname] = [partOf('protocol'), partOf('hostname')];
  const [originOf, href] = [partOf('origin'), partOf('href')];
  const refusal = (what: string) => new DOMException(`${what} from here`, 'SecurityError');
  // What the engine has loaded: the page may give itself another address later.
  const own = origin;
  /** Read once, since an object could give another text the next time, and whole, since a page can move its base. */
  const resolved = (address: unknown, base?: string): URL =>
    new Address(`${address}`, base ?? (typeof document === 'undefined' ? location.href : document.baseURI));

  guardServiceWorkers();
  const { protocol, hostname: ownHost } = new URL(URL.canParse(own) ? own : 'data:,');
  const isStranger = !isOfClient() && !isOfService(ownHost);
  // The address map gives each folder of the disk a host with such a name.
  if (isStranger || /--[0-9a-f]{16}\.\w+$/.test(ownHost)) guardSockets();

  function isOfService(host: string): boolean {
    for (let at = 0; at < domains.length; at += 1) {
      if (host === domains[at] || apply(endsWith, host, [`.${domains[at]}`])) return true;
    }
    return false;
  }

  /** A name can lead anywhere, and nobody asks before a socket connects; "wss" has the host prove its name. */
  function mayBeNearby(url: URL): boolean {
    const protocol = protocolOf(url);
    return protocol === 'ws:' || protocol === 'http:' || apply(exec, nearbyHost, [hostname(url)]) !== null;
  }

  /** The client's own pages come from hosts that exist nowhere else: "static", "box.brask". */
  function isOfClient(): boolean {
    if (protocol !== 'https:' || ownHost === 'localhost') return false;
    return !ownHost.includes('.') || schemes.includes(ownHost.split('.').at(-1)!);
  }

  function guardSockets(): void {
    const scope = globalThis as unknown as Record<string, new (...args: unknown[]) => object>;
    for (const name of ['WebSocket', 'WebSocketStream']) {
      const original = scope[name];
      if (!original) continue;
      const guarded = new Proxy(original, {
        construct(target, args, newTarget) {
          const url = resolved(args[0]);
          if (isOfService(hostname(url)) ? isStranger : mayBeNearby(url))
            throw refusal(`No socket to ${href(url)}`);
          return construct(target, [href(url), args[1]], newTarget);
        },
      });
      original.prototype.constructor = guarded;
      scope[name] = guarded;
    }
  }

  function guardServiceWorkers(): void {
    if (typeof ServiceWorkerContainer === 'undefined') return;
    const { prototype } = ServiceWorkerContainer;
    const { register, getRegistration } = prototype;
    const ownAddress = (address: unknown, base?: string): string => {
      const url = resolved(address, base);
      if (originOf(url) !== own) throw refusal(`No service worker for ${href(url)}`);
      return href(url);
    };
    Object.assign(prototype, {
      async register(this: ServiceWorkerContainer, address: unknown, options?: RegistrationOptions) {
        const script = ownAddress(address);
        const { scope, type, updateViaCache } = options ?? {};
        const settings = {
          scope: scope === undefined ? ownAddress('./', script) : ownAddress(scope),
          type,
          updateViaCache,
        };
        return apply(register, this, [script, settings]);
      },
      async getRegistration(this: ServiceWorkerContainer, address: unknown = '') {
        return apply(getRegistration, this, [ownAddress(address)]);
      },
    });
  }
}
