import { HOST_PAGE_HOSTNAME } from '../engine/host-server';
import type { Engine } from '../engine/session';
import type { HttpRequest, HttpResponse, Network, OwnPages, RequestDetails } from '../types';
import { type AddressMap, addressMap } from './address-map';
import { AllowedFiles } from './allowed-files';
import { clearHttpCache, clearResolverCache, removeCodeCache } from './caches';
import { CookieStore } from './cookie-store';
import { HookChain } from './hook-chain';
import { HttpClient } from './http-client';
import { Interception } from './interception';
import { SchemeNavigation } from './navigation';
import { OpenSessions } from './open-sessions';
import type { PageFinder, ReservedHandler } from './page-finder';
import { createPageGuardScript } from './page-guard';
import { createPageShimScript } from './page-shim';
import { createPageUploadsScript } from './page-uploads';
import { SchemeServer } from './scheme-server';
import { type SchemeAnswer, SchemeHandlers } from './schemes';

export interface NetworkOwner {
  /** The folder of the engine's caches. */
  getCacheFolder(): string;
  getUserAgent(): string;
  onCertificateRefused(details: RequestDetails, error: string): void;
}

/** Everything between the client's pages, its main process and the world. */
export class ShellNetwork implements Network {
  readonly hooks = new HookChain();
  readonly cookies = new CookieStore(url => this.isTrustedUrl(url));
  readonly schemes: SchemeHandlers;
  private readonly files = new AllowedFiles();
  private readonly sessions = new OpenSessions();
  private readonly reservedHandlers = new Map<string, ReservedHandler>();
  private readonly schemeServer: SchemeServer;
  private readonly httpClient: HttpClient;
  private readonly settings = { dns: null as { mode: string; templates: string } | null, netLogPath: '' };
  private ownPages: OwnPages = { includes: () => true, domains: () => [] };
  private engine: Engine | null = null;

  constructor(
    private readonly owner: NetworkOwner,
    private readonly map: AddressMap = addressMap,
  ) {
    this.schemes = new SchemeHandlers(map);
    this.schemeServer = new SchemeServer(address => this.answerClientAddress(address));
    this.httpClient = new HttpClient({
      map,
      hooks: this.hooks,
      cookies: this.cookies,
      bodyUrlOf: async address => {
        await this.schemeServer.start();
        return this.schemeServer.bodyUrlOf(address);
      },
      getUserAgent: () => owner.getUserAgent(),
    });
  }

  /** What the engine reads only when it starts. */
  async readEngineSettings(): Promise<{
    switches: [name: string, value: string][];
    preferences: Record<string, unknown>;
    localState: Record<string, unknown>;
  }> {
    const port = await this.schemeServer.start();
    // Requests for the client's own pages stay on this computer and must not go to a proxy.
    const switches: [string, string][] = [['proxy-bypass-list', `127.0.0.1:${port}`]];
    const allowedToService = Object.fromEntries(
      this.ownPages.domains().map(domain => [`[*.]${domain},*`, { setting: 1 }]),
    );
    const { netLogPath } = this.settings;
    if (netLogPath) switches.push(['log-net-log', netLogPath], ['net-log-capture-mode', 'Default']);
    return {
      switches,
      preferences: {
        profile: {
          // Views are frames of the shell's pages: their cookies count as a third party's.
          cookie_controls_mode: 0,
          default_content_setting_values: { legacy_cookie_access: 1 },
          content_settings: {
            exceptions: {
              // Allows cookies in all frames of the host page, also where an administrator blocks third-party cookies.
              cookies: { [`*,http://${HOST_PAGE_HOSTNAME}`]: { setting: 1 } },
              // The browser asks before a page saves a second file by itself, and saves no other until it has an answer.
              automatic_downloads: allowedToService,
              // The browser can't ask for a frame whether that may show notifications.
              notifications: allowedToService,
            },
          },
        },
        // Without this the desktop is asked to open addresses that only the shell knows.
        policy: { url_blocklist: this.map.declaredSchemes.map(scheme => `${scheme}:*`) },
      },
      localState: { dns_over_https: this.settings.dns ?? { mode: 'off', templates: '' } },
    };
  }

  /** Connects to the running engine, before the first page is opened. `finder` tells which page has made a request. */
  attach(engine: Engine, finder: PageFinder): void {
    this.engine = engine;
    this.cookies.attach(engine.browser);
    this.sessions.attach(engine);
    const navigation = new SchemeNavigation(this.map, this.sessions);
    const interception = new Interception({
      browser: engine.browser,
      map: this.map,
      hooks: this.hooks,
      cookies: this.cookies,
      finder,
      reservedHandlers: this.reservedHandlers,
      bodyUrlOf: address => this.schemeServer.bodyUrlOf(address),
      navigate: (session, frameId, address) => navigation.navigate(session, frameId, address),
      isTrustedUrl: url => this.isTrustedUrl(url),
      onCertificateRefused: (details, error) => this.owner.onCertificateRefused(details, error),
    });
    engine.onSession(session => interception.follow(session));
    navigation.attach(engine);
    this.addPageScripts(engine);
  }

  /** Requests to this https host never leave the client: the handler answers them, without hooks. */
  reserve(host: string, handler: ReservedHandler): void {
    this.reservedHandlers.set(host, handler);
  }

  allowFiles(folder: string): void {
    this.files.allow(folder);
  }

  setOwnPages(pages: OwnPages): void {
    this.ownPages = pages;
    if (pages.storageOf) this.map.storageKeyOf = pages.storageOf;
  }

  isTrustedUrl(url: string): boolean {
    return this.ownPages.includes(url);
  }

  isCourseware(url: string): boolean {
    return this.ownPages.isCourseware?.(url) ?? false;
  }

  request(request: HttpRequest): Promise<HttpResponse> {
    return this.httpClient.request(request);
  }

  clearCache(): Promise<void> {
    return clearHttpCache(this.sessions);
  }

  async clearHostResolverCache(): Promise<void> {
    if (this.engine) await clearResolverCache(this.engine.browser, this.sessions);
  }

  clearCodeCache(): Promise<void> {
    return removeCodeCache(this.owner.getCacheFolder());
  }

  setSecureDns(mode: 'off' | 'automatic' | 'secure', servers: string[]): boolean {
    const dns = { mode, templates: servers.join(' ') };
    if (!this.engine) this.settings.dns = dns;
    return JSON.stringify(this.settings.dns) === JSON.stringify(dns);
  }

  startNetLog(path: string): boolean {
    if (!this.engine) this.settings.netLogPath = path;
    return this.settings.netLogPath === path;
  }

  private async answerClientAddress(address: string): Promise<SchemeAnswer> {
    if (!address.startsWith('file:')) return this.schemes.answer(address);
    const path = await this.files.find(address);
    return path === null ? null : { path };
  }

  private addPageScripts(engine: Engine): void {
    const [shimScript, uploadsScript] = [
      createPageShimScript(this.map.declaredSchemes),
      createPageUploadsScript(),
    ];
    const buildScript = () =>
      shimScript + createPageGuardScript(this.map.declaredSchemes, this.ownPages.domains()) + uploadsScript;
    engine.onSession(async session => {
      const { type } = session.target;
      if (type === 'iframe') {
        let source = '';
        let whenAdded: Promise<{ identifier: string }> | undefined;
        const install = async () => {
          if (source === buildScript()) return;
          source = buildScript();
          const whenLastAdded = whenAdded;
          whenAdded = session.send('Page.addScriptToEvaluateOnNewDocument', { source });
          const whenLastRemoved = whenLastAdded?.then(id =>
            session.send('Page.removeScriptToEvaluateOnNewDocument', id),
          );
          await Promise.all([whenAdded, whenLastRemoved]);
        };
        // The service can move its pages to another domain at any time.
        session.on('Fetch.requestPaused', ({ resourceType }) => {
          if (resourceType === 'Document') install().catch(() => {});
        });
        await install();
      } else if (type.endsWith('worker')) {
        const install = () => session.send('Runtime.evaluate', { expression: buildScript() });
        // After a crash, the engine starts a service worker again in the same session, and holds it like a new one.
        session.on('Inspector.targetReloadedAfterCrash', () => {
          install().catch(() => {});
          session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
        });
        await install();
      }
    });
  }
}
