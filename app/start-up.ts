import { globalEventHub, IAppGlobalEventEnumV2 } from '../src/base/events/lifecycle-hub';
import { inBackground } from '../src/base/log/background';
import { loggerAdapter } from '../src/base/log/log-files';
import { APPInitLog } from '../src/base/log/logger';
import { localData } from '../src/base/store/local-data';
import { appManager } from '../src/classroom';
import { PROJECT_PATH, studentAppConfig } from '../src/config';
import { perfManager } from '../src/monitoring/reports/reports';
import { loggerHelper } from '../src/monitoring/uploads/log-archives';
import { application } from '../src/shell';
import { InitBiz } from './business-start-up';
import { InitBizEvents } from './core-listeners';
import { dataService } from './data-service';
import { shellCore } from './shell-core';
import { signInServices } from './wiring';

/** Courseware and downloads wait until the first windows have had their turn. */
const SUBMODULES_DELAY_MS = 1000;

/** What comes before everything else, also in a second start of the client: configuration and logs. */
export function loadConfigAndLogs(): void {
  studentAppConfig._bootstrap();
  try {
    InitAllLogger();
  } catch (error) {
    console.error('initLogger catch error', error);
  }
}

function InitAllLogger(): void {
  // Taken before the store is read. A client that is ending may still write the store, and holds the lock until then.
  application.requestSingleInstanceLock();
  // Lists the logs of earlier runs, before this run creates its own.
  loggerHelper._removeLogFileList();
  loggerAdapter.bootstrap();
  try {
    APPInitLog.info('开始日志系统注册');
    loggerHelper._bootstrap();
    APPInitLog.info('日志系统注册结束');
  } catch (error) {
    APPInitLog.info('文件初始化失败', error);
  }
}

/**
 * Sets up the core, so that all listeners are in place before the shell starts. The shell has to wait for the returned
 * promise, and must not start when it rejects, because nothing would answer its events.
 */
export async function initialize(): Promise<void> {
  perfManager.mark('appSetupStart');
  // Fails while another program holds the store: a client without it would forget the student's lessons.
  localData.toJSON();
  dataService._bootstrap();
  perfManager.mark('dataBootstrapEnd');
  process.chdir(PROJECT_PATH);
  const shellSetUp = shellCore._bootstrap();
  perfManager.mark('electronBootstrapEnd');
  subscribeToStages();
  perfManager.mark('initAppManagerEnd');
  await shellSetUp;
}

/** The order of these subscriptions is the order in which the core answers each announcement. */
function subscribeToStages(): void {
  appManager.bindEvent();
  InitBizEvents(signInServices);
  globalEventHub.on(IAppGlobalEventEnumV2.APP_READY, () => {
    setTimeout(() => appManager.initSubmodules(), SUBMODULES_DELAY_MS);
    inBackground('business start-up', InitBiz());
  });
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_STARTUP);
}
