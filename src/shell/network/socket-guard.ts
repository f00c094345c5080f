/**
 * Sockets take the cookies of their host along, and the engine tells of them only when they are open. So pages that
 * aren't the service's own get none to its hosts.
 */
export function socketGuard(schemes: readonly string[], domains: readonly string[]): string {
  // The development runner marks functions with this name.
  return `{ const __name = f => f; (${guardSockets})(${JSON.stringify([...schemes, 'file'])}, ${JSON.stringify(domains)}); }`;
}

/** Runs in pages and workers: uses nothing from this module. */
function guardSockets(schemes: string[], domains: string[]): void {
  const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).hostname : '');
  const isOfService = (host: string) =>
    domains.some(domain => host === domain || host.endsWith(`.${domain}`));
  const { protocol, hostname } = new URL(URL.canParse(origin) ? origin : 'data:,');
  // The client's own pages come from hosts that exist nowhere else: "static", "box.brask".
  const isOfClient =
    protocol === 'https:' &&
    hostname !== 'localhost' &&
    (!hostname.includes('.') || schemes.includes(hostname.split('.').at(-1)!));
  if (isOfClient || isOfService(hostname)) return;

  const scope = globalThis as unknown as Record<string, new (...args: unknown[]) => object>;
  for (const name of ['WebSocket', 'WebSocketStream']) {
    const original = scope[name];
    if (!original) continue;
    const guarded = new Proxy(original, {
      construct(target, [address, ...rest], newTarget) {
        // Read once: an object could give another text the next time.
        const url = `${address}`;
        if (isOfService(hostOf(url)))
          throw new DOMException(`No socket to ${url} from here`, 'SecurityError');
        return Reflect.construct(target, [url, ...rest], newTarget);
      },
    });
    original.prototype.constructor = guarded;
    scope[name] = guarded;
  }
}
