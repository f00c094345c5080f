/** What pages can set, and where the service is. */
import { page } from './page-globals';

export type StatsEnv = 'development' | 'production' | 'gray';

export interface StatsConfig {
  /** The id of the analytics project. It selects the rules, and goes into every record. */
  zpID?: string;
  env?: StatsEnv;
  /** Where records go; by default the collector's address for `env`. */
  logUrl?: string;
  /** Logs each step to the console, and keeps all records for `statsConsole.tableRecords()`. */
  debug?: boolean;
  /** The product's name, which goes into every record. */
  plat?: string;
  /** The host with the project's rules, and with the switch that masks telephone numbers. */
  ruleDomain?: string;
  /** Sends records from the page itself, even if the app around it could send them. */
  logH5Flag?: boolean;
  /** How long records are held until the app has said whether it sends them. Milliseconds, at most 1000. */
  waitNativeCbkTimeout?: number;
  /** Takes the client's id from the user agent, where some apps put it. */
  cuidFromUA?: boolean;
  /** Also records when the page is shown and hidden. On by default. */
  buildInTraking?: boolean;
  /** Doesn't fetch the project's rules. */
  useLocalRules?: boolean;
}

/** The hosts of the service. For a host that isn't named, the page's own is used. */
export interface StatsHosts {
  /** Takes records. */
  collector: string;
  /** Has the rules and the switch for masking, unless `ruleDomain` names another. */
  configuration: string;
  /** The tracking platform, on which testers follow their runs. */
  tracking: string;
  /** Has the script with which testers see a page's events. */
  testing: string;
}

/** Looked up when needed: a page may name its hosts after this package has loaded. */
export const originOf = (name: keyof StatsHosts): string => page.__bd_hosts?.[name] ?? '';

export const getCollectorUrl = (env?: StatsEnv): string =>
  `${originOf('collector')}${env === 'development' ? '/nlogtj/h5_test' : '/nlogtj/h5'}`;

/** The configuration host's files have a second edition for development. */
export const getConfigurationUrl = (baseUrl: string, name: string, env?: StatsEnv): string =>
  `${baseUrl || originOf('configuration')}/stats/${name}${env === 'development' ? '.test' : ''}.json?t=${Date.now()}`;
