import { scriptOf } from '../tools/script-of';
import { NEARBY_HOST } from './nearby-hosts';

/**
 * Limits WebSockets, service workers, shared workers, media devices, the clipboard, dialogs and printing within the pages
 * themselves, because none of them passes a request hook.
 * Sockets send the cookies of their host, so strangers' pages can't open one to the service. Neither they nor pages
 * from the disk can open one to programs on this computer or in its private network, which trust every connection.
 * The engine doesn't report all requests of shared workers, so neither of these pages can start one. Browsers of phones
 * have none either.
 * A service worker answers for all pages in its scope. Without web security the engine would accept one for any
 * origin, or crash, so each page can only use those of its own origin. Strangers' pages get none: the engine also crashes
 * when such a worker sends a page on to an address of the client's schemes.
 * Camera, microphone and clipboard are refused to strangers' pages by a header of their documents. A document
 * that a page has made itself ("blob:") has no such header, and the engine would grant them without a question.
 */
export const createPageGuardScript = (schemes: readonly string[], domains: readonly string[]): string =>
  scriptOf(guardPage, [...schemes, 'file'], domains, NEARBY_HOST.source);

/**
 * Runs in pages and workers: uses nothing from this module. The page can replace every built-in function, so those
 * needed later are saved before its first script runs, and lists are walked by index.
 */
function guardPage(schemes: readonly string[], domains: readonly string[], nearbyHostPattern: string): void {
  const { apply, construct } = Reflect;
  const { endsWith } = String.prototype;
  const { exec } = RegExp.prototype;
  const nearbyHost = new RegExp(nearbyHostPattern);
  const OriginalURL = URL;
  const getterOf = (part: 'protocol' | 'hostname' | 'host' | 'origin' | 'href') => {
    const { get } = Object.getOwnPropertyDescriptor(URL.prototype, part)!;
    return (url: URL): string => apply(get!, url, []);
  };
  const [protocolOf, hostnameOf, hostOf] = [getterOf('protocol'), getterOf('hostname'), getterOf('host')];
  const [originOf, hrefOf] = [getterOf('origin'), getterOf('href')];
  const createRefusal = (action: string) => new DOMException(`${action} from here`, 'SecurityError');
  // Read now, because the page may set `origin` to something else later.
  const ownOrigin = origin;
  /**
   * Converts the address to text only once, since an object could return another text the next time, and resolves it
   * at once, since the page can change its base address.
   */
  const resolveUrl = (address: unknown, base?: string): URL =>
    new OriginalURL(
      `${address}`,
      base ?? (typeof document === 'undefined' ? location.href : document.baseURI),
    );

  guardServiceWorkers();
  const isStranger = isOfStranger(ownOrigin);
  // The hosts of the client's own pages don't end with a scheme, as those of courseware do: "box.brask".
  const isCourseware = (pageOrigin: string) => schemes.includes(pageOrigin.split('.').at(-1)!);
  if (isStranger || isCourseware(ownOrigin)) {
    guardSockets();
    Reflect.deleteProperty(globalThis, 'SharedWorker');
  }
  if (typeof document === 'undefined') return;
  // The id of a request names the page's process. `OpenFrames.findFormerUrlsForRequest` needs that to recognise the page's
  // last requests, so the page sends a first one before its own scripts can lead the frame away.
  if (isStranger) fetch('data:,').catch(() => {});
  // This page and those around it, up to the page of the window or view. The last ancestor is the host page.
  const origins = [ownOrigin, ...[...location.ancestorOrigins].slice(0, -1)];
  const rootOrigin = origins.at(-1)!;
  // Frames nested in a page of the service keep the permissions that this page passes on to them.
  if (isOfStranger(rootOrigin)) guardDevices();
  // The parents may have copied a password. Courseware gets what the student pastes with Ctrl+V, and needs no more.
  else if (origins.some(isCourseware)) refuseMethods('Clipboard', 'read', 'readText');
  if (isStranger && rootOrigin !== ownOrigin) refuseDialogs();
  if (!origins.every(pageOrigin => URL.canParse(pageOrigin) && isOfService(new URL(pageOrigin).hostname)))
    refusePrinting();
  dropMessagesOfOtherViews();

  function isOfStranger(pageOrigin: string): boolean {
    const { protocol, hostname } = new URL(URL.canParse(pageOrigin) ? pageOrigin : 'data:,');
    return !isOfClient(protocol, hostname) && !isOfService(hostname);
  }

  function isOfService(host: string): boolean {
    for (let index = 0; index < domains.length; index += 1) {
      if (host === domains[index] || apply(endsWith, host, [`.${domains[index]}`])) return true;
    }
    return false;
  }

  /**
   * Any name may resolve to a computer nearby, and no hook sees a socket before it connects. With "wss" the host has
   * to prove its name by a certificate.
   */
  function mayBeNearby(url: URL): boolean {
    const protocol = protocolOf(url);
    return protocol === 'ws:' || protocol === 'http:' || apply(exec, nearbyHost, [hostnameOf(url)]) !== null;
  }

  /** The client's own pages come from hosts that exist nowhere else: "static", "box.brask". */
  function isOfClient(protocol: string, host: string): boolean {
    if (protocol !== 'https:' || host === 'localhost') return false;
    return !host.includes('.') || schemes.includes(host.split('.').at(-1)!);
  }

  /**
   * Views are frames of one window, but each looks like a top-level page to its own scripts. So a page gets no messages
   * from the views beside it.
   */
  function dropMessagesOfOtherViews(): void {
    const { top } = window;
    const rootOf = (frame: Window): Window => {
      let current = frame;
      while (current.parent && current.parent !== current && current.parent !== top) current = current.parent;
      return current;
    };
    /** The origins of this page and its frames. */
    const ownOrigins: Record<string, boolean> = { __proto__: null, [ownOrigin]: true } as never;
    const onMessage = (event: MessageEvent) => {
      const source = event.source as Window | null;
      // A frame that has gone meanwhile has nobody around it any more.
      const isOwn = source?.parent ? rootOf(source) === rootOf(window) : ownOrigins[event.origin] === true;
      if (isOwn) ownOrigins[event.origin] = true;
      if (event.isTrusted && source !== top && !isOwn) event.stopImmediatePropagation();
    };
    addEventListener('message', onMessage, true);
  }

  /**
   * Turns off the dialogs of a stranger's frame. By opening one after the other, it could keep the student from the
   * page around it. Browsers turn them off themselves, but only with web security.
   */
  function refuseDialogs(): void {
    Object.assign(globalThis, { alert() {}, confirm: () => false, prompt: () => null });
  }

  /** The browser's question about the printer covers the whole window. Only pages of the service may ask it. */
  function refusePrinting(): void {
    Object.assign(globalThis, { print() {} });
    const { execCommand } = Document.prototype;
    const printPattern = /^print$/i;
    Document.prototype.execCommand = function (command, ...rest) {
      const name = `${command}`;
      return apply(exec, printPattern, [name]) === null && apply(execCommand, this, [name, ...rest]);
    };
  }

  /** Refuses camera, microphone, clipboard and speech recognition. Pages of plain http lack most of these. */
  function guardDevices(): void {
    refuseMethods('MediaDevices', 'getUserMedia');
    refuseMethods('Clipboard', 'read', 'readText', 'write', 'writeText');
    refuseMethods('SpeechRecognition', 'start');
    // Older names of the first function, which call back instead of returning a promise.
    for (const name of ['getUserMedia', 'webkitGetUserMedia'])
      Reflect.deleteProperty(Navigator.prototype, name);
  }

  function refuseMethods(type: string, ...names: string[]): void {
    const refuse = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'));
    const { prototype } = (globalThis as unknown as Record<string, { prototype?: object }>)[type] ?? {};
    for (const name of names)
      if (prototype && name in prototype) Object.assign(prototype, { [name]: refuse });
  }

  function guardSockets(): void {
    // A page of a server nearby speaks with that server anyway, and reloads when its author has changed it.
    const { hostname: ownHostname, host: ownHost } = new OriginalURL(
      OriginalURL.canParse(ownOrigin) ? ownOrigin : 'data:,',
    );
    const isOwnServer = (url: URL) =>
      apply(exec, nearbyHost, [ownHostname]) !== null && hostOf(url) === ownHost;
    const scope = globalThis as unknown as Record<string, new (...args: unknown[]) => object>;
    for (const name of ['WebSocket', 'WebSocketStream']) {
      const OriginalSocket = scope[name];
      if (!OriginalSocket) continue;
      const GuardedSocket = new Proxy(OriginalSocket, {
        construct(target, args, newTarget) {
          const url = resolveUrl(args[0]);
          if (isOfService(hostnameOf(url)) ? isStranger : mayBeNearby(url) && !isOwnServer(url))
            throw createRefusal(`No socket to ${hrefOf(url)}`);
          return construct(target, [hrefOf(url), args[1]], newTarget);
        },
      });
      OriginalSocket.prototype.constructor = GuardedSocket;
      scope[name] = GuardedSocket;
    }
  }

  function guardServiceWorkers(): void {
    if (typeof ServiceWorkerContainer === 'undefined') return;
    const { prototype } = ServiceWorkerContainer;
    const { register, getRegistration } = prototype;
    // Not `ownOrigin`, which is the origin of the page around if that has reached into this frame before its page was there.
    const { get: getOrigin = () => ownOrigin } = Object.getOwnPropertyDescriptor(globalThis, 'origin') ?? {};
    const resolveOwnAddress = (address: unknown, base?: string): string => {
      const url = resolveUrl(address, base);
      if (originOf(url) !== apply(getOrigin, globalThis, []))
        throw createRefusal(`No service worker for ${hrefOf(url)}`);
      return hrefOf(url);
    };
    Object.assign(prototype, {
      async register(this: ServiceWorkerContainer, address: unknown, options?: RegistrationOptions) {
        const scriptUrl = resolveOwnAddress(address);
        if (isStranger) throw createRefusal(`No service worker for ${scriptUrl}`);
        const { scope, type, updateViaCache } = options ?? {};
        const settings = {
          scope: scope === undefined ? resolveOwnAddress('./', scriptUrl) : resolveOwnAddress(scope),
          type,
          updateViaCache,
        };
        return apply(register, this, [scriptUrl, settings]);
      },
      async getRegistration(this: ServiceWorkerContainer, address: unknown = '') {
        return apply(getRegistration, this, [resolveOwnAddress(address)]);
      },
    });
  }
}
