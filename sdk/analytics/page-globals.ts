import type { StatsEnv, StatsHosts } from './settings';

/** How a page, the app around it and testers' scripts speak with this package. */
interface PageGlobals {
  /** The page's analytics project. If it is set, counting starts without a call of `config` and `init`. */
  __bd_zpID?: string;
  __bd_env?: StatsEnv;
  __bd_hosts?: Partial<StatsHosts>;
  /** For the testers' script. */
  __vis__zpid?: string;
  visionTimer?: number;
  /** Called by the app when the page is shown again, and when it is hidden. */
  fePageResume?: (...values: unknown[]) => unknown;
  fePagePause?: (...values: unknown[]) => unknown;
}

export const page = globalThis as PageGlobals;

/** True if the page names its project in `__bd_zpID`. Its own calls of `config` and `init` are then ignored. */
export const startsAutomatically = (): boolean => Boolean(page.__bd_zpID);
