/** The log of classroom pages, by module. The page's console is written to the client's log files. */
import { enumOf, type ValueOf } from '../../../src/vocabulary/table';

export const StuLoggerModule = enumOf(
  'pages',
  'request',
  'signal',
  'follow',
  'container',
  'media',
  'player',
  'system',
  'commonData',
  'action',
  'invokeMethod',
  'mixRoomChange',
  'proxyBVManager',
  'createBV',
  'lectureAction',
  'commonUI',
  'remark',
  'micCheck',
);
export type StuLoggerModule = ValueOf<typeof StuLoggerModule>;

const LEVELS = ['trace', 'debug', 'info', 'warn', 'error'] as const;
type Level = (typeof LEVELS)[number];
type Log = (...values: unknown[]) => void;
type ModuleLogger = Record<Level, Log>;

interface LoggingPage {
  StuLogger?: Partial<Record<string, ModuleLogger>>;
}
export interface PageLoggingOptions {
  repository: string;
  modules: readonly string[];
  /** Lines below this level are dropped: 0 writes all, 2 begins with info. */
  level: number;
  timeShow: boolean;
}

/** Gives the page its global `StuLogger`, unless the page has brought one of its own. */
export function installPageLogging(options: PageLoggingOptions): void {
  const page = globalThis as LoggingPage;
  page.StuLogger ??= Object.fromEntries(
    options.modules.map(name => [name, createModuleLogger(name, options)]),
  );
}

function createModuleLogger(
  name: string,
  { repository, level: minLevel, timeShow }: PageLoggingOptions,
): ModuleLogger {
  const prefix = [repository, name].filter(Boolean).join('/');
  const createWriter =
    (level: Level): Log =>
    (...values) => {
      if (LEVELS.indexOf(level) < minLevel) return;
      console[level](`[${prefix}]`, ...(timeShow ? [new Date().toISOString()] : []), ...values);
    };
  return Object.fromEntries(LEVELS.map(level => [level, createWriter(level)])) as ModuleLogger;
}

/** Without a page logger, or for a module that it doesn't know, nothing happens. */
export function moduleLog(moduleName: string): ModuleLogger {
  const forwardAt =
    (level: Level): Log =>
    (...values) =>
      (globalThis as LoggingPage).StuLogger?.[moduleName]?.[level](...values);
  return Object.fromEntries(LEVELS.map(level => [level, forwardAt(level)])) as ModuleLogger;
}

const createLogMethod =
  (level: Level) =>
  (moduleName: StuLoggerModule, ...values: unknown[]) =>
    moduleLog(moduleName)[level](...values);

export const RoomLogger = {
  info: createLogMethod('info'),
  error: createLogMethod('error'),
  debug: createLogMethod('debug'),
  warn: createLogMethod('warn'),
  trace: createLogMethod('trace'),
};
