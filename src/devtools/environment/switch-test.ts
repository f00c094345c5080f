import { readFileSync } from 'node:fs';
import { writeWholeSync } from '../../base/store/whole-files';
import { appManager } from '../../classroom';
import { RUNTIME_CONFIG_PATH, renderProtocol, runtimeConfig } from '../../config';
import { readRuntimeConfig } from '../../config/runtime';
import { desktop } from '../../shell';
import type { Window } from '../../shell/types';
import { IEntryEnum } from '../../vocabulary';
import type { PushTarget } from '../../vocabulary/contracts/channel';
import {
  type EnvironmentPushes,
  environmentMessages,
  type SwitchSettings,
} from '../../vocabulary/contracts/devtools';
import { bridgeScript } from '../../windows/bridge-scripts';
import { baseSafeConfig } from '../../windows/page-settings';
import { SuperWindow } from '../../windows/super-window';
import { markAsTool } from '../../windows/tool-windows';
import { servePage } from '../serve-page';

/** A window in which testers choose another environment for the client's next start, and enter test rooms. */
export class SwitchTest {
  private switchWindow: Window | undefined;

  /** Registers the shortcut that opens the window. The builds for families have none. */
  init(): void {
    if (runtimeConfig.envType === 'Release') return;
    console.log('[环境切换] - 注册切换环境快捷键 Ctrl+Shift+K | Command+Shift+K');
    desktop.registerShortcut('CommandOrControl+Shift+K', () => this.openWindow());
  }

  openWindow(): void {
    if (this.switchWindow && !this.switchWindow.isDestroyed) {
      console.log('[环境切换] - 窗口已打开，不在重复打开');
      return;
    }
    const window = SuperWindow.createWindow({
      width: 595,
      height: 640,
      title: '环境配置',
      settings: { ...baseSafeConfig, transparent: true, bridge: bridgeScript('shell-page') },
    });
    markAsTool(window);
    this.switchWindow = window;
    const page: PushTarget<EnvironmentPushes> = window.page;
    window.page.on('did-finish-load', () => page.send('INIT_DATA', readConfig()));
    const stop = servePage(window, environmentMessages, {
      SET_CONFIG: settings => {
        if (saveAppConfig(settings)) page.send('IS_UPDATA');
      },
      TestGoClassRoom: async room => {
        await appManager.entryHandle(IEntryEnum.GoClassRoomEntry, [room]);
      },
    });
    window.once('closed', stop);
    window.page.loadURL(renderProtocol.switchConfig).catch(error => console.log('[环境切换]', error));
  }
}

export const switchTest = new SwitchTest();

/** The configuration without endpoints and access keys. Null when it can't be read. */
function readConfig(): object | null {
  try {
    return readRuntimeConfig();
  } catch {
    return null;
  }
}

/**
 * Saves the settings for the next start. Refuses them without a valid host, because the client could not start then.
 */
export function saveAppConfig(settings: SwitchSettings): boolean {
  console.log(`[环境切换] - 保存配置数据到${RUNTIME_CONFIG_PATH}`);
  try {
    const config = { ...JSON.parse(readFileSync(RUNTIME_CONFIG_PATH, 'utf8')), ...settings };
    if (!/^https?:/i.test(config.appHost) || !URL.canParse(config.appHost))
      throw new Error(`"${config.appHost}" is no host`);
    writeWholeSync(RUNTIME_CONFIG_PATH, JSON.stringify(config, null, 2));
    return true;
  } catch (error) {
    console.log('[环境切换] - 保存配置数据异常 - ', error);
    return false;
  }
}
