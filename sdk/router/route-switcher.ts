/** The router of the older page SDK. Beside opening pages it can fetch the table of the service's routes. */
import type { Handler } from '../native/reply';
import { MAIN_HOST, PAGES_PATH, PLATFORM, ROUTE_TABLES } from './settings';
import { createPageKey, createPagePath, type Target, type WindowOpeners } from './target';

const FETCH_INTERVAL_MS = 60_000;
/** The table's address changes after this time, so that no cache on the way answers with an older one. */
const CACHE_TIME_MS = 100_000;

export interface RouteTarget extends Target {
  prefix?: string;
}

interface Dependencies extends WindowOpeners {
  bridge: { jsBridge_vcnum?: number };
  get(url: string): Promise<{ status: number; data: unknown }>;
}

type Environment = { type: 'online' | 'tips' | 'unknow' } | { type: 'docker'; name: string };

export class RouteSwitcher {
  isRouteConfigReturned = false;
  routeMap: unknown;
  readonly initTimestamp = Date.now();
  /** True for apps before version 210: they don't know the service's pages by keys, and get addresses instead. */
  readonly isParsingUrlByOwn: boolean;

  constructor(private readonly dependencies: Dependencies) {
    console.log('router', this.initTimestamp);
    console.log('switchConfig', dependencies.bridge);
    this.isParsingUrlByOwn = (dependencies.bridge.jsBridge_vcnum ?? 210) < 210;
  }

  /**
   * Opens a page of the service. An app that knows pages by keys gets `to` itself, which is changed for that: the app
   * may keep the caller's record.
   */
  readonly pageTo = (to: RouteTarget, handler?: Handler): Promise<unknown> => {
    if (this.isParsingUrlByOwn) {
      const { module: _module, page: _page, params: _params, prefix: _prefix, ...options } = to;
      const optionsCopy = JSON.parse(JSON.stringify(options));
      return this.dependencies.core_openWindow({ pageUrl: this.parsingRoute(to), ...optionsCopy }, handler);
    }
    // At a second click many pages pass the same record again, which then has only the key.
    if (to.module) to.pageKey = createPageKey(to);
    delete to.module;
    delete to.page;
    delete to.params;
    return this.dependencies.core_openUrl(to, handler);
  };

  parsingRoute({ prefix = PAGES_PATH, ...to }: RouteTarget): string {
    return createPagePath(to, prefix);
  }

  /** Fetches the table of routes now, and then every minute for as long as the page is open. */
  pollingRoutesConfig(configUrl: string | null): void {
    if (!configUrl) {
      console.log('no address: the route table can not be fetched');
      return;
    }
    const fetchTable = () =>
      this.storeRoutesMap(configUrl).catch(error => console.error('the route table did not come', error));
    void fetchTable();
    setInterval(fetchTable, FETCH_INTERVAL_MS);
  }

  /** Fetches the table of routes and stores it. If that fails, the last table is kept. */
  async storeRoutesMap(url: string): Promise<void> {
    const { status, data } = await this.dependencies.get(url);
    if (/^[45]/.test(String(status))) {
      throw new Error(`get vosk route failed with status: ${status}, data: ${JSON.stringify(data)} `);
    }
    this.routeMap = data || {};
    this.isRouteConfigReturned = true;
    console.log('routes after ms:', Date.now() - this.initTimestamp);
  }

  getStoredRoutes(): unknown {
    return this.routeMap;
  }

  detectEnv(): Environment {
    const { host, search } = location;
    if (host === MAIN_HOST) {
      const isTips = new URLSearchParams(search).has('__tips__') || /(^|;\s*)__tips__=/.test(document.cookie);
      return { type: isTips ? 'tips' : 'online' };
    }
    const name = /([\w-]+)-docker/.exec(host)?.[1];
    return name ? { type: 'docker', name } : { type: 'unknow' };
  }

  getRouteConfUrl(): string | null {
    const environment = this.detectEnv();
    if (environment.type === 'unknow') return null;
    const folder =
      environment.type === 'docker'
        ? ROUTE_TABLES.docker(environment.name)
        : ROUTE_TABLES[environment.type]();
    return `${folder}${PLATFORM}.json?t=${Math.floor(Date.now() / CACHE_TIME_MS)}`;
  }
}
