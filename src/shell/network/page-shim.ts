import { forEachDocument } from '../tools/each-document';
import { scriptOf } from '../tools/script-of';
import { engineAddress } from './address-map';

/**
 * Lets pages use addresses of the client's schemes. Those of scripts, pictures, styles and media reach the shell as
 * they stand in the page. `fetch` and workers refuse them before any request is made, so these get the mapped
 * address. Cookies written by pages get the attributes without which the engine drops them in a frame.
 */
export const pageShim = (schemes: readonly string[]): string =>
  scriptOf(installShim, schemes, engineAddress, forEachDocument);

/** Runs in pages and workers: uses nothing from this module but types. */
function installShim(
  schemes: readonly string[],
  toEngine: typeof engineAddress,
  forEach: typeof forEachDocument,
): void {
  const scope = globalThis;
  const own = new RegExp(`^\\s*(${schemes.join('|')}):`, 'i');
  /** For frames and workers, which can't load local files either. */
  const ownOrFile = new RegExp(`^\\s*(file|${schemes.join('|')}):`, 'i');
  const map = (address: unknown, mapped = own): unknown => {
    const text = typeof address === 'string' || address instanceof URL ? String(address) : '';
    return mapped.test(text) ? toEngine(text, schemes) : address;
  };

  // Monitoring libraries record a page's requests only if its `fetch` looks like the browser's own.
  scope.fetch.toString = scope.fetch.toString.bind(scope.fetch);
  scope.fetch = new Proxy(scope.fetch, {
    apply: (target, self, [input, init]) => Reflect.apply(target, self, [map(input), init]),
  });
  scope.Request = new Proxy(scope.Request, {
    construct: (target, [input, ...rest], newTarget) =>
      Reflect.construct(target, [map(input), ...rest], newTarget),
  });

  // A worker must come from the page's own origin: one from elsewhere is started by a script that loads it.
  const startable = (address: unknown, options: unknown): unknown => {
    const target = String(map(address, ownOrFile));
    const base = typeof document === 'undefined' ? location.href : document.baseURI;
    const url = URL.canParse(target, base) ? new URL(target, base) : null;
    if (!url || !/^https?:$/.test(url.protocol) || url.origin === scope.origin) return target;
    const isModule = typeof options === 'object' && (options as WorkerOptions | null)?.type === 'module';
    const script = isModule ? `import ${JSON.stringify(url)};` : scriptAt(url);
    return URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  };
  /**
   * Loads a classic worker's script from another origin. Addresses given to `importScripts` are relative to that
   * script.
   */
  const scriptAt = (url: URL): string =>
    `{
      const load = importScripts;
      importScripts = (...urls) => load(...urls.map(one => new URL(one, ${JSON.stringify(url)})));
      load(${JSON.stringify(url)});
    }`;
  const startsWorkers = <T extends typeof Worker | typeof SharedWorker>(target: T): T =>
    new Proxy(target, {
      construct: (original, [address, options], newTarget) =>
        Reflect.construct(original, [startable(address, options), options], newTarget),
    });
  if (scope.Worker) scope.Worker = startsWorkers(scope.Worker);
  if (scope.SharedWorker) scope.SharedWorker = startsWorkers(scope.SharedWorker);

  // What the engine itself requests for a service worker passes no hook, and no frame could show the document. Without
  // that the worker requests it.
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
    const read = (cookie: unknown) => (typeof cookie === 'object' ? cookie : { name: cookie });
    Object.assign(prototype, {
      set(this: CookieStore, cookie: unknown, value: unknown) {
        return Reflect.apply(set, this, [{ value, ...read(cookie), sameSite: 'none' }]);
      },
      delete(this: CookieStore, cookie: unknown) {
        return Reflect.apply(set, this, [{ ...read(cookie), value: '', expires: 0, sameSite: 'none' }]);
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
  const frames = HTMLIFrameElement.prototype;
  const source = Object.getOwnPropertyDescriptor(frames, 'src')!;
  const { setAttribute } = frames;
  Object.defineProperty(frames, 'src', {
    ...source,
    set(address: unknown) {
      source.set!.call(this, map(address, ownOrFile));
    },
  });
  frames.setAttribute = function (name, value) {
    setAttribute.call(
      this,
      name,
      `${name}`.toLowerCase() === 'src' ? (map(value, ownOrFile) as string) : value,
    );
  };
  // Frames that a page creates from HTML text are noticed only after they have begun to load, but before the engine
  // refuses the address.
  const sendOn = (frame: Element): void => {
    const address = frame.getAttribute('src') ?? '';
    if (ownOrFile.test(address)) source.set!.call(frame, map(address, ownOrFile));
  };
  const observer = new MutationObserver(changes => {
    for (const { addedNodes } of changes) {
      for (const node of addedNodes) {
        if (!(node instanceof Element)) continue;
        if (node.localName === 'iframe') sendOn(node);
        else for (const frame of node.getElementsByTagName('iframe')) sendOn(frame);
      }
    }
  });
  forEach(() => observer.observe(document, { childList: true, subtree: true }));
  // In a frame, setting `document.domain` throws, which would end the page's script. It isn't needed: pages of one site can
  // reach into each other anyway.
  const domain = Object.getOwnPropertyDescriptor(Document.prototype, 'domain')!;
  let wider = '';
  Object.defineProperty(Document.prototype, 'domain', {
    ...domain,
    get() {
      return wider || domain.get!.call(this);
    },
    set(name: unknown) {
      // Not `location`, which names no host in a frame that a page has written itself.
      if (`.${domain.get!.call(this)}`.endsWith(`.${name}`)) wider = `${name}`;
      else domain.set!.call(this, name);
    },
  });
  const cookie = Object.getOwnPropertyDescriptor(Document.prototype, 'cookie');
  if (!cookie?.set) return;
  const { set } = cookie;
  Object.defineProperty(Document.prototype, 'cookie', {
    ...cookie,
    set(line: unknown) {
      const plain = `${line}`.replace(/;\s*(samesite\s*=[^;]*|secure\s*(?=;|$))/gi, '');
      set.call(this, isSecureContext ? `${plain}; SameSite=None; Secure` : plain);
    },
  });
}
