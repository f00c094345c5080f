import { forEachDocument } from '../tools/each-document';
import { scriptOf } from '../tools/script-of';
import { toEngineAddress } from './address-map';

/**
 * Lets pages use addresses of the client's schemes. Those of scripts, pictures, styles and media reach the shell as
 * they stand in the page. `fetch` and workers refuse them before any request is made, so these get the mapped
 * address. Cookies written by pages get the attributes without which the engine drops them in a frame.
 */
export const createPageShimScript = (schemes: readonly string[]): string =>
  scriptOf(installShim, schemes, toEngineAddress, forEachDocument);

/** Runs in pages and workers: uses nothing from this module but types. */
function installShim(
  schemes: readonly string[],
  toEngine: typeof toEngineAddress,
  runForEachDocument: typeof forEachDocument,
): void {
  const scope = globalThis;
  const ownSchemePattern = new RegExp(`^\\s*(${schemes.join('|')}):`, 'i');
  /** For frames and workers, which can't load local files either. */
  const ownSchemeOrFilePattern = new RegExp(`^\\s*(file|${schemes.join('|')}):`, 'i');
  const mapAddress = (address: unknown, pattern = ownSchemePattern): unknown => {
    const text = typeof address === 'string' || address instanceof URL ? String(address) : '';
    return pattern.test(text) ? toEngine(text, schemes) : address;
  };

  // Monitoring libraries record a page's requests only if its `fetch` looks like the browser's own.
  scope.fetch.toString = scope.fetch.toString.bind(scope.fetch);
  scope.fetch = new Proxy(scope.fetch, {
    apply: (target, self, [input, init]) => Reflect.apply(target, self, [mapAddress(input), init]),
  });
  scope.Request = new Proxy(scope.Request, {
    construct: (target, [input, ...rest], newTarget) =>
      Reflect.construct(target, [mapAddress(input), ...rest], newTarget),
  });

  // A worker must come from the page's own origin: one from elsewhere is started by a script that loads it.
  const toStartableAddress = (address: unknown, options: unknown): unknown => {
    const mappedAddress = String(mapAddress(address, ownSchemeOrFilePattern));
    const baseUrl = typeof document === 'undefined' ? location.href : document.baseURI;
    const url = URL.canParse(mappedAddress, baseUrl) ? new URL(mappedAddress, baseUrl) : null;
    if (!url || !/^https?:$/.test(url.protocol) || url.origin === scope.origin) return mappedAddress;
    const isModule = typeof options === 'object' && (options as WorkerOptions | null)?.type === 'module';
    const script = isModule ? `import ${JSON.stringify(url)};` : createLoadingScript(url);
    return URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  };
  /**
   * Loads a classic worker's script from another origin. Addresses given to `importScripts` are relative to that
   * script.
   */
  const createLoadingScript = (url: URL): string =>
    `{
      const load = importScripts;
      importScripts = (...urls) => load(...urls.map(url => new URL(url, ${JSON.stringify(url)})));
      load(${JSON.stringify(url)});
    }`;
  const wrapWorker = <T extends typeof Worker | typeof SharedWorker>(target: T): T =>
    new Proxy(target, {
      construct: (original, [address, options], newTarget) =>
        Reflect.construct(original, [toStartableAddress(address, options), options], newTarget),
    });
  if (scope.Worker) scope.Worker = wrapWorker(scope.Worker);
  if (scope.SharedWorker) scope.SharedWorker = wrapWorker(scope.SharedWorker);

  // A document that the engine requests ahead for a service worker passes no hook, and no frame could show it. Without such
  // a preload, the worker requests the document itself.
  const refusePreloads = (): void => {
    const { prototype } = scope.NavigationPreloadManager ?? {};
    if (prototype) prototype.enable = prototype.disable;
  };
  refusePreloads();
  // A service worker has this type only when its own script runs.
  if (typeof document === 'undefined') addEventListener('activate', refusePreloads);

  if (scope.CookieStore) {
    const { prototype } = scope.CookieStore;
    const { set } = prototype;
    const toRecord = (cookie: unknown) => (typeof cookie === 'object' ? cookie : { name: cookie });
    Object.assign(prototype, {
      set(this: CookieStore, cookie: unknown, value: unknown) {
        return Reflect.apply(set, this, [{ value, ...toRecord(cookie), sameSite: 'none' }]);
      },
      delete(this: CookieStore, cookie: unknown) {
        return Reflect.apply(set, this, [{ ...toRecord(cookie), value: '', expires: 0, sameSite: 'none' }]);
      },
    });
  }

  if (typeof Document === 'undefined') return;
  // The engine refuses these dialogs to frames. Pages without them use a file field or a link instead.
  for (const kind of ['OpenFile', 'SaveFile', 'Directory'])
    Reflect.deleteProperty(scope, `show${kind}Picker`);
  // A page that goes to a local file would end at an empty page.
  const { navigation } = scope as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', event => {
    const { url } = (event as Event & { destination: { url: string } }).destination;
    if (!/^file:/i.test(url)) return;
    event.preventDefault();
    location.href = toEngine(url, schemes);
  });
  // With many frames the shell redirects some too late: the engine has already shown an error for the unknown scheme.
  // So pages set the mapped address themselves.
  const framePrototype = HTMLIFrameElement.prototype;
  const srcProperty = Object.getOwnPropertyDescriptor(framePrototype, 'src')!;
  const { setAttribute } = framePrototype;
  Object.defineProperty(framePrototype, 'src', {
    ...srcProperty,
    set(address: unknown) {
      srcProperty.set!.call(this, mapAddress(address, ownSchemeOrFilePattern));
    },
  });
  framePrototype.setAttribute = function (name, value) {
    setAttribute.call(
      this,
      name,
      `${name}`.toLowerCase() === 'src' ? (mapAddress(value, ownSchemeOrFilePattern) as string) : value,
    );
  };
  // Frames that a page creates from HTML text are noticed only after they have begun to load, but before the engine
  // refuses the address.
  const mapFrameAddress = (frame: Element): void => {
    const address = frame.getAttribute('src') ?? '';
    if (ownSchemeOrFilePattern.test(address))
      srcProperty.set!.call(frame, mapAddress(address, ownSchemeOrFilePattern));
  };
  const mapFrameAddressesIn = (node: Node): void => {
    if (!(node instanceof Element)) return;
    if (node.localName === 'iframe') mapFrameAddress(node);
    else for (const frame of node.getElementsByTagName('iframe')) mapFrameAddress(frame);
  };
  const observer = new MutationObserver(changes => {
    for (const { addedNodes } of changes) for (const node of addedNodes) mapFrameAddressesIn(node);
  });
  runForEachDocument(() => observer.observe(document, { childList: true, subtree: true }));
  // In a frame, setting `document.domain` throws, which would end the page's script. It isn't needed: pages of one site can
  // reach into each other anyway.
  const domainProperty = Object.getOwnPropertyDescriptor(Document.prototype, 'domain')!;
  let widerDomain = '';
  Object.defineProperty(Document.prototype, 'domain', {
    ...domainProperty,
    get() {
      return widerDomain || domainProperty.get!.call(this);
    },
    set(name: unknown) {
      // Not `location`, which names no host in a frame that a page has written itself.
      if (`.${domainProperty.get!.call(this)}`.endsWith(`.${name}`)) widerDomain = `${name}`;
      else domainProperty.set!.call(this, name);
    },
  });
  const cookieProperty = Object.getOwnPropertyDescriptor(Document.prototype, 'cookie');
  if (!cookieProperty?.set) return;
  const { set } = cookieProperty;
  Object.defineProperty(Document.prototype, 'cookie', {
    ...cookieProperty,
    set(line: unknown) {
      const plainLine = `${line}`.replace(/;\s*(samesite\s*=[^;]*|secure\s*(?=;|$))/gi, '');
      set.call(this, isSecureContext ? `${plainLine}; SameSite=None; Secure` : plainLine);
    },
  });
}
