import type { StatsEnv, StatsHosts } from './settings';

/** How a page, the app around it and testers' scripts speak with this package. */
interface PageGlobals {
  /** A page that names its project here is followed without a line of its own. */
  __bd_zpID?: string;
  __bd_env?: StatsEnv;
  __bd_hosts?: Partial<StatsHosts>;
  /** For the testers' script. */
  __vis__zpid?: string;
  visionTimer?: number;
  /** The app calls them when the page comes back and when it goes. */
  fePageResume?: (...values: unknown[]) => unknown;
  fePagePause?: (...values: unknown[]) => unknown;
}

export const page = globalThis as PageGlobals;

/** True where the page names its project in a global: its calls of `config` and `init` count for nothing. */
export const isAutomatic = (): boolean => Boolean(page.__bd_zpID);
