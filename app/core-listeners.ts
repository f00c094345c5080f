import { globalEventHub, IAppGlobalEventEnumV2 } from '../src/base/events/lifecycle-hub';
import { netTrack } from '../src/base/http/net-track';
import { APPInitLog } from '../src/base/log/logger';
import { appState, STATE } from '../src/base/store/state-hub';
import { getSystemArch } from '../src/base/tools/environment';
import { actionReport } from '../src/monitoring/reports/reports';
import { apmTool } from '../src/monitoring/senders/apm';
import { application } from '../src/shell';
import { reportTrialQuit } from '../src/update/hot/home-trial';
import { IAPMToolPointName } from '../src/vocabulary';
import { webPreferencesConf } from '../src/windows/page-settings';
import { clearCache } from './cache-cleaner';

/** The services that start at each sign-in, in this order. */
export interface SignInServices {
  /** Downloads that pages have requested before the sign-in begin now. */
  startPreDownload(): void;
  startRooms(): void;
  returnToLostClass(): void;
}

/** Adds the core's own listeners for four events in the client's life. */
export function InitBizEvents(services: SignInServices): void {
  globalEventHub.on(IAppGlobalEventEnumV2.APP_CERTIFICATE_ERROR, (_page, url, error, trustCertificate) => {
    APPInitLog.info('https ssl 证书验证-失败，url:', url, ',错误信息：', error);
    if (url.includes('http')) apmTool._log2APM({ certificate_error: 1, url });
    APPInitLog.info('https sll 证书验证-拦截：url:', url);
    trustCertificate(false);
  });

  // The shell ends the browser and the main process; what else the client has started ends here.
  globalEventHub.on(IAppGlobalEventEnumV2.APP_WILL_QUIT, () => {
    APPInitLog.info('应用程序即将退出');
    reportTrialQuit();
    application.children.endAll();
    application.once('quit', () => clearCache(application.cacheFolder));
  });

  globalEventHub.on(IAppGlobalEventEnumV2.APP_INDEXED_LAUNCHED, reportClock);

  globalEventHub.on(IAppGlobalEventEnumV2.APP_LOGIN, () => {
    actionReport.init();
    netTrack._bootstrap();
    webPreferencesConf._bootstrap();
    services.startPreDownload();
    apmTool._log2APMV2({ point: IAPMToolPointName.SYSTEM_ARCH, arch: getSystemArch() });
    services.startRooms();
    services.returnToLostClass();
  });
}

function reportClock(): void {
  const status = appState.getState(STATE.APP.DIFF_TIME_STATUS);
  if (!status) return;
  const { systemVersion = '' } = appState.getState(STATE.APP.APP_INFO) ?? {};
  const diff_time = appState.getState(STATE.APP.NTP_DIFF_TIME) || 0;
  apmTool._log2APMV2({ point: IAPMToolPointName.SERVER_DIFF_STATUS, status, diff_time, systemVersion });
}
