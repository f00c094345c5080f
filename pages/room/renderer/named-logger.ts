import { ReplayEmitter } from './replay-emitter';

type Line = unknown[];
type LogType = 'log' | 'warn' | 'error';

/** The last lines of all loggers of the page, for debugging. */
export class LogHistory {
  private static instance: LogHistory | undefined;
  readonly maxLen = 100;
  private history: Line[] | undefined;

  static getInstance(): LogHistory {
    LogHistory.instance ??= new LogHistory();
    return LogHistory.instance;
  }

  add(line: Line): this {
    this.history?.push([...line]);
    this.history?.splice(0, this.history.length - this.maxLen);
    return this;
  }

  clear(): this {
    if (this.history) this.history = [];
    return this;
  }

  get(): Line[] {
    return this.history ?? [];
  }

  disable(): this {
    this.history = undefined;
    return this;
  }

  enable(): this {
    this.history ??= [];
    return this;
  }
}

export interface LoggerConfiguration {
  console?: Partial<Pick<Console, LogType>>;
  /** Whether lines are written to the console as well. */
  stdout?: boolean;
}

/** There is one for each name. */
export class NamedLogger extends ReplayEmitter {
  private static readonly instances = new Map<string, NamedLogger>();
  private static _config: LoggerConfiguration = {};
  private readonly configuration: LoggerConfiguration;
  private readonly history = LogHistory.getInstance().enable();

  private constructor(
    readonly name: string,
    configuration: LoggerConfiguration,
  ) {
    super();
    this.configuration = { console, stdout: true, ...configuration, ...NamedLogger._config };
  }

  static getInstance(name: string, configuration: LoggerConfiguration = {}): NamedLogger {
    const logger = NamedLogger.instances.get(name) ?? new NamedLogger(name, configuration);
    NamedLogger.instances.set(name, logger);
    return logger;
  }

  /** For loggers that are made from now on. */
  static config(configuration: LoggerConfiguration = {}): void {
    NamedLogger._config = configuration;
  }

  log = (...args: unknown[]): void => this.write('log', args);
  warn = (...args: unknown[]): void => this.write('warn', args);
  error = (...args: unknown[]): void => this.write('error', args);

  /** Only the first listener of a name counts. */
  override on(...[name, ...rest]: Parameters<ReplayEmitter['on']>): this {
    return this.eventNames.includes(name) ? this : super.on(name, ...rest);
  }

  private write(type: LogType, args: unknown[]): void {
    const { console: sink, stdout } = this.configuration;
    if (!sink?.[type]) return;
    try {
      const line = [`[${new Date().toLocaleString()}]`, `[${this.name}][${type}]`, ...args];
      if (stdout) sink[type](...line);
      this.history.add(line);
    } catch (error) {
      console.error(error);
    }
  }
}
