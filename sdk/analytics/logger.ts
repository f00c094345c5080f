import { statsConsole } from './console';
import type { WebPlatform } from './platform/web-platform';
import type { Fields } from './records';
import type { StatsConfig } from './settings';

/** Hands finished records to the platform. */
export class StatsLogger {
  /** Where records go while a tester follows them. */
  testCollector: string | undefined;

  constructor(
    private readonly config: StatsConfig,
    private readonly platform: WebPlatform,
  ) {}

  get url(): string {
    return this.testCollector ?? this.config.logUrl ?? '';
  }

  send(record: Fields): void {
    const { debug, env, logH5Flag } = this.config;
    if (debug) statsConsole.pushRecord(record);
    this.platform.sendLog({ url: this.url, env, data: record, logH5Flag }).then(
      () => statsConsole.log('上报成功', record),
      error => statsConsole.error('上报失败', record, error),
    );
  }
}
