import { localData } from '../base/local-data';
import { CrashNodeLog } from '../base/logger';
import { appState, STATE } from '../base/state-hub';
import { APP_USER_LOCAL_Crash_LOG_PATH, apis, endpoints, runtimeConfig } from '../config';
import { LocalDataKey } from '../vocabulary';
import { crashMonitor } from './crash-monitor';
import { type CrashFacts, type CrashMonitor, CrashReporter, crashTypeOf } from './crash-parameters';
import { asRecord } from './values';

/** Has the main process watched for crashes. */
export class CrashReport {
  private readonly reporter: CrashReporter;

  constructor(monitor: CrashMonitor = crashMonitor) {
    this.reporter = new CrashReporter(monitor, CrashNodeLog);
  }

  _report(type = 'renderer', url = ''): Promise<void> {
    return this.reporter.start(runtimeConfig, () => readFacts(crashTypeOf(type, url)));
  }

  _uninit(): void {
    this.reporter.stop();
  }
}

export const crashReport = new CrashReport();

function readFacts(type: string): CrashFacts {
  const trueUid = String(asRecord(localData.get(LocalDataKey.APP_INFO)).uid ?? '0');
  return {
    runtime: runtimeConfig,
    type,
    uid: trueUid || String(appState.getState(STATE.USER.UID) || ''),
    trueUid,
    systemTypeName: localData.get('systemTypeName') as string | undefined,
    url: apis.CRASH,
    host: endpoints.crashCollector,
    rootPath: APP_USER_LOCAL_Crash_LOG_PATH,
  };
}
