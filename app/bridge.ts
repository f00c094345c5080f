/** What the business layer (`business.ts`) can use of the client's core; `src/bridge` is something else. */
import { commonData } from '../src/base/class-data/common-data';
import { BvmLog, category, FeLog } from '../src/base/log/logger';
import { localData } from '../src/base/store/local-data';
import { appState, STATE } from '../src/base/store/state-hub';
import { runtimeConfig } from '../src/config';
import { beforeClassBvManager } from '../src/home/views/before-class-view-manager';
import { bwManager as newerWindows, windowAdapter } from '../src/home/window-adapter';
import { apmTool } from '../src/monitoring/senders/apm';
import { grayControl } from '../src/settings/gray-control';
import { updateFlow as update } from '../src/update/flow';
import { hotUpdateManager as hotUpdate } from '../src/update/hot/hot-update-manager';
import { LocalDataKey, MemoryKey, OSKAL_KEY, VANTOR_KEY } from '../src/vocabulary';
import { actionWindow, debugWindow } from './wiring';

export { globalEventHub as AppEvent, IAppGlobalEventEnumV2 } from '../src/base/events/lifecycle-hub';
export { netRequest as request } from '../src/base/http/net-request';
export { studentAppConfig as appConfig } from '../src/config';
export { protocolInstance as protocolService } from '../src/network/schemes/protocol-service';
export * from '../src/vocabulary';
export * as CONSTANTS from './constants';
export { App } from './hooks';
export * as utils from './utils';

export const store = {
  localData,
  commonData,
  appState,
  appStateKey: STATE,
  MemoryKey,
  LocalDataKey,
  get memoryData(): never {
    throw new Error('memoryData 已废弃，请使用 appState!!!');
  },
};

export const logger = { FeLogger: FeLog, MainLogger: category(runtimeConfig.appName || 'default') };

export const monitorManager = {
  log2APM: apmTool._log2APM.bind(apmTool),
  log2APMV2: apmTool._log2APMV2.bind(apmTool),
};

export const windowManager = {
  getMainWindow: () => windowAdapter.beforeClassMainWindow(),
  /** Whether the newer window manager is in use. */
  bwStats: () => windowAdapter.bwManager,
};

/** The newer window manager. `src/home` can't import all of its windows, so the others are added here. */
export const bwManager = Object.assign(newerWindows, {
  window: { ...newerWindows.window, update, debug: debugWindow, action: actionWindow },
});

/** The views stacked over the home window. */
export const baseBeforeClassBvManager = {
  beforeClassBvSdk: beforeClassBvManager,

  execInit(): void {
    try {
      const window = windowAdapter.beforeClassMainWindow();
      if (window) beforeClassBvManager.setBW(window);
      BvmLog.debug('[课前_BV] 创建 成功');
    } catch (error) {
      BvmLog.debug('[课前_BV] 创建 失败', error instanceof Error ? error.message : error);
    }
    BvmLog.info('[课前_BV] BV管理 创建成功');
  },

  recoverBeforeClassBVManager(): void {
    BvmLog.info('[课前_BV] 恢复 成功');
  },
};

export const hotUpdateManager = { hotUpdate };

export const grayManager = {
  graySwitchKeys: OSKAL_KEY,
  vantorKeys: VANTOR_KEY,
  queryConfigFromOskal: grayControl.queryConfigFromOskal.bind(grayControl),
  queryConfigFromVantor: grayControl.queryConfigFromVantor.bind(grayControl),
  queryConfigFromLocal: grayControl.queryGrayConfig.bind(grayControl),
};
