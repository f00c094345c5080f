import { dateFormat } from '../base/dates';
import type { RuntimeConfig } from '../config';
import { CrashType } from '../vocabulary/monitoring';

/** What a reporter knows of its process. Pages build their record from this module too: it imports nothing of Node. */
export interface CrashFacts {
  runtime: Partial<RuntimeConfig>;
  /** A `CrashType`, or "renderer". */
  type: string;
  uid: string;
  /** The stored user, who may differ while the first sign-in is under way. */
  trueUid: string;
  systemTypeName?: string;
  /** Where dumps are sent, and the outside service that collects them too. */
  url: string;
  host: string;
  /** The folder for dumps. */
  rootPath: string;
}
export type CrashParameters = ReturnType<typeof crashParameters>;

/** The monitor's answers to a start; anything else is a failure. */
export const CRASH_START_SUCCESS = 0;
export const CRASH_EXITS = 2;

export interface CrashMonitor {
  initCrash(
    appId: string | undefined,
    name: string | undefined,
    parameters: CrashParameters,
  ): number | Promise<number>;
  uninitCrash(): void;
}

/** Starts the monitor once; a start that failed is tried again by the next report. */
export class CrashReporter {
  private isCreated = false;

  constructor(
    private readonly monitor: CrashMonitor,
    private readonly log: { info(...args: unknown[]): void; error(...args: unknown[]): void },
  ) {}

  async start(runtime: Partial<RuntimeConfig>, readFacts: () => CrashFacts): Promise<void> {
    if (this.isCreated) return;
    try {
      const facts = readFacts();
      if (!facts.uid) this.log.error('[crash监控] 没有获取到uid');
      const parameters = crashParameters(facts);
      this.log.info('[crash监控] 入参', JSON.stringify(parameters));
      const { apmAppId, apmAppName, appName } = runtime;
      const code = await this.monitor.initCrash(apmAppId, apmAppName ?? appName, parameters);
      this.isCreated = code === CRASH_START_SUCCESS;
      if (this.isCreated) this.log.info('[crash监控] 监控启动成功');
      else if (code === CRASH_EXITS)
        this.log.info('[crash监控] 此BW或BV已启动过监控程序，不在重复启动', code);
      else this.log.info('[crash监控] 监控初始化失败 CrashNodeData不存在', code);
    } catch (error) {
      this.log.error('[crash监控] 监控初始化失败, 错误详情', error);
    }
  }

  /** Leaves the reporter as it is: a stopped monitor is not started again. */
  stop(): void {
    this.monitor.uninitCrash();
  }
}

/** The before-class page is known by its address, whatever its bridge script calls it. */
export const crashTypeOf = (type: string, url = '') =>
  url.includes('front-win-client') ? CrashType.BeforeClass : type;

export function crashParameters(facts: CrashFacts) {
  const { runtime, type, uid, trueUid, systemTypeName = 'defwin7', url, host, rootPath } = facts;
  const { appName = '', appVersion = '', appVersionCode = '', appOs, envType = 'Release' } = runtime;
  const time = dateFormat(undefined, 'YYYY-MM-DD_HH:mm:ss');
  return {
    url,
    type: 'crash',
    uid,
    version: `${appVersion}_${appVersionCode}`,
    source: appOs,
    logId: `${appName}_electron${time}_${trueUid}_${systemTypeName}_${type}`,
    trueUid,
    did: trueUid,
    isUpLoad: envType === 'Release',
    uploadCrash: true,
    appName,
    isdebug: false,
    host,
    channel: 'website',
    rootPath,
    identifier: runtime.apmAppName ?? appName,
    crash_type: type,
  };
}
