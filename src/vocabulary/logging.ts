import { named, type ValueOf } from './table';

export const LogLevel = named('ALL', 'TRACE', 'DEBUG', 'INFO', 'ERROR', 'FATAL', 'MARK', 'OFF', 'WARN');
export type LogLevel = ValueOf<typeof LogLevel>;

/** The places that log lines go to. */
export const Appenders = {
  OUT: 'out',
  HTTP_LOG: 'httpLog',
  FE_LOG: 'feLog',
  SIMPLE_LOG: 'simpleLog',
} as const;
export type Appenders = ValueOf<typeof Appenders>;
