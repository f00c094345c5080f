/**
 * Redirects the process's console to the log files. If the second value of a `console.log` call is a log level, the
 * call is written to the log, and its first value is the category. All other calls are printed as before. Errors and
 * warnings are also written to the log, because nobody sees what an installed client prints.
 */
import { EOL } from 'node:os';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { APP_LOG_PATH, runtimeConfig } from '../../config';
import { application } from '../../shell';
import { appState, STATE } from '../store/state-hub';
import { dateFormat, logDateFormat } from '../tools/dates';
import { isDev } from '../tools/environment';
import { ModuleName } from './log-categories';
import type { FileLevel } from './logger';
import { maskSecrets } from './mask-secrets';
import { RollingFile } from './rolling-file';

/** The files of one run share the time of its start. */
const startTime = logDateFormat();
const createLogPath = (name: string) => ({ name, location: join(APP_LOG_PATH, startTime + name) });

export const LOG_PATHS = {
  SIMPLE_LOG_PATH: createLogPath('simple.log'),
  FE_LOG_PATH: createLogPath('fe.log'),
  HTTP_LOG_PATH: createLogPath('http.log'),
} as const;

export const consoleAction = console.log;
export const consoleErrAction = console.error;
export const consoleWarnAction = console.warn;

const LEVELS: readonly unknown[] = ['TRACE', 'DEBUG', 'INFO', 'ERROR', 'FATAL', 'MARK'] satisfies FileLevel[];
const isFileLevel = (level: unknown): level is FileLevel => LEVELS.includes(level);
const DETAIL_LEVELS: readonly FileLevel[] = ['TRACE', 'DEBUG'];
/** Longest line, in characters. Masking secrets takes 70 ms for a megabyte, and a signal may have many megabytes. */
const MAX_LINE_LENGTH = 10_000;

export interface LogSettings {
  simplePath: string;
  fePath: string;
  httpPath: string;
  /** Also TRACE and DEBUG. */
  includesDetails: boolean;
  /** Takes a copy of the lines of the simple log. */
  print?: (line: string) => void;
  getUserId: () => string | number;
}

export class LogFiles {
  private readonly simple: RollingFile;
  private readonly fe: RollingFile;
  private readonly http: RollingFile;

  constructor(private readonly settings: LogSettings) {
    this.simple = new RollingFile(settings.simplePath);
    this.fe = new RollingFile(settings.fePath);
    this.http = new RollingFile(settings.httpPath);
    for (const file of [this.simple, this.fe, this.http]) file.open();
  }

  write(category: string, level: FileLevel, values: unknown[], isPrinted = false): void {
    if (!this.settings.includesDetails && DETAIL_LEVELS.includes(level)) return;
    const start = `[${formatCurrentTime()}] [${level}][${category}]`;
    const end = ` - ${maskSecrets(shorten(renderValues(values)))}`;
    if (category === ModuleName.FE) {
      this.fe.write(start + end + EOL);
      return;
    }
    const line = `${start}[${this.formatUserId()}]${end}`;
    if (category === ModuleName.HTTP) {
      this.http.write(line + EOL);
      return;
    }
    this.simple.write(line + EOL);
    if (!isPrinted) this.settings.print?.(line);
  }

  /** Nobody has the id 0: it stands for "not signed in". */
  private formatUserId(): string {
    const id = String(this.settings.getUserId() || '0');
    return id === '0' ? '__' : id;
  }
}

let formattedSecond = 0;
let secondText = '';

/** The formatted time, made once a second, because many lines are written within the same one. */
function formatCurrentTime(): string {
  const currentSecond = Math.floor(Date.now() / 1000);
  if (currentSecond !== formattedSecond) {
    formattedSecond = currentSecond;
    secondText = dateFormat(currentSecond * 1000);
  }
  return secondText;
}

/** The JSON of the values, separated by commas. */
function renderValues(values: unknown[]): string {
  try {
    return JSON.stringify(values.map(withErrorDetails)).slice(1, -1);
  } catch {
    return values.map(value => JSON.stringify(inspect(value))).join(',');
  }
}

const shorten = (text: string) =>
  text.length > MAX_LINE_LENGTH ? `${text.slice(0, MAX_LINE_LENGTH)}… (${text.length})` : text;

/** As plain JSON an error would be an empty record. */
const withErrorDetails = (value: unknown): unknown =>
  value instanceof Error
    ? { ...value, message: value.message, stack: value.stack, cause: withErrorDetails(value.cause) }
    : value;

const createFilesOfThisRun = () =>
  new LogFiles({
    simplePath: LOG_PATHS.SIMPLE_LOG_PATH.location,
    fePath: LOG_PATHS.FE_LOG_PATH.location,
    httpPath: LOG_PATHS.HTTP_LOG_PATH.location,
    includesDetails: isDev || Number(runtimeConfig.logLevelOpenAll) === 1,
    print: isDev ? consoleAction : undefined,
    getUserId: () => appState.getState(STATE.USER.UID),
  });

export function loggerSetup(files = createFilesOfThisRun()): void {
  console.log = (...values: unknown[]) => {
    const [category, level, ...rest] = values;
    if (isFileLevel(level)) files.write(String(category), level, rest);
    else if (values.length > 0) consoleAction(...values);
  };
  const withLogging =
    (print: typeof console.error, level: FileLevel) =>
    (...values: unknown[]) => {
      if (values.length === 0) return;
      print(...values);
      files.write('Console', level, values, true);
    };
  console.error = withLogging(consoleErrAction, 'ERROR');
  console.warn = withLogging(consoleWarnAction, 'INFO');
}

export class LoggerAdapter {
  private isSetUp = false;

  /** Only the client that holds the lock writes log files; a second start hands over its arguments and ends. */
  bootstrap(): void {
    if (this.isSetUp || !application.requestSingleInstanceLock()) return;
    this.isSetUp = true;
    loggerSetup();
  }
}

export const loggerAdapter = new LoggerAdapter();
