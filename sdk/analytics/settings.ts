/** What pages can set, and where the service is. */
import { page } from './page-globals';

export type StatsEnv = 'development' | 'production' | 'gray';

export interface StatsConfig {
  /** The analytics project: names the rules and goes into every record. */
  zpID?: string;
  env?: StatsEnv;
  /** Where records go; by default the collector's address for `env`. */
  logUrl?: string;
  /** Writes to the page's console what happens, and keeps every record for a look at it. */
  debug?: boolean;
  /** Names the product. */
  plat?: string;
  /** The host with the project's rules, and with the switch that masks telephone numbers. */
  ruleDomain?: string;
  /** Send from the page also where the app around it could. */
  logH5Flag?: boolean;
  /** Hold records until the app has said whether it sends them; milliseconds, 1000 at most. */
  waitNativeCbkTimeout?: number;
  /** The app has put the client's id into the user agent. */
  cuidFromUA?: boolean;
  /** Records of the page being shown and hidden. */
  buildInTraking?: boolean;
  /** Ask for no rules. */
  useLocalRules?: boolean;
}

/** The hosts of the service. One that isn't named is the page's own. */
export interface StatsHosts {
  /** Takes records. */
  collector: string;
  /** Has the rules and the switch for masking, unless `ruleDomain` names another. */
  configuration: string;
  /** Follows a tester's run. */
  tracking: string;
  /** Has the script with which testers see a page's events. */
  testing: string;
}

/** Looked up when needed: a page may name its hosts after this package has loaded. */
export const hostOf = (name: keyof StatsHosts): string => page.__bd_hosts?.[name] ?? '';

export const collectorFor = (env?: StatsEnv): string =>
  `${hostOf('collector')}${env === 'development' ? '/nlogtj/h5_test' : '/nlogtj/h5'}`;

/** The configuration host's files have a second edition for development. */
export const configurationFile = (base: string, name: string, env?: StatsEnv): string =>
  `${base || hostOf('configuration')}/stats/${name}${env === 'development' ? '.test' : ''}.json?t=${Date.now()}`;
