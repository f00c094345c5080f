import { userSettingManager } from '../src/base/files/user-settings';
import { LocalDataLog, MemoryDataLog } from '../src/base/log/logger';
import { localData } from '../src/base/store/local-data';
import { appState, STATE } from '../src/base/store/state-hub';
import { messageOf } from '../src/base/tools/failures';
import { runtimeConfig, studentAppConfig } from '../src/config';
import { grayControl } from '../src/settings/gray-control';
import { LocalDataKey } from '../src/vocabulary';

/** Fills state and settings from what the last run has left. No step stops the start-up. */
export class DataService {
  _bootstrap(): void {
    this.initLocalData();
    this.initAppState();
    void this.initUserSetting();
  }

  private initLocalData(): void {
    try {
      grayControl.setInitConfig();
      const uid = localData.get(`${LocalDataKey.APP_INFO}.uid`) as string | number | undefined;
      if (uid) {
        appState.setState(STATE.USER.UID, uid);
        studentAppConfig._setUid(uid);
      }
      localData.set(LocalDataKey.PLUGIN_CRASHES, 0);
    } catch (error) {
      LocalDataLog.error('初始化本地数据失败', messageOf(error));
    }
  }

  private initAppState(): void {
    try {
      appState.setState(STATE.APP.APP_CONFIG, runtimeConfig);
      appState.setState(STATE.PERFORMANCE.APP_START_TIME, Date.now());
    } catch (error) {
      MemoryDataLog.error('初始化内存数据失败', messageOf(error));
    }
  }

  private async initUserSetting(): Promise<void> {
    try {
      await userSettingManager.initialize();
      LocalDataLog.info('当前用户设置:', appState.getState(STATE.USER.SETTING));
    } catch (error) {
      LocalDataLog.error('初始化用户设置失败', messageOf(error));
    }
  }
}

export const dataService = new DataService();
