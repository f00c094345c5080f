import { join } from 'node:path';
import { feLogger } from '../base/log/logger';
import { NORMAL_SIZE, runtimeConfig, STATIC_PATH, studentAppConfig } from '../config';
import { windows } from '../shell';
import type { Window, WindowOptions } from '../shell/types';
import { bridgeScript, toPageOptions } from './bridge-scripts';
import { type PageSettings, superWindowConfig } from './page-settings';

/** Windows that carry the first generation of the host object. */
export const SuperWindow = {
  /** Every open window made here, by its id. */
  eleWindowList: new Map<number, Window>(),

  /** If the caller passes page settings, they replace all default settings, the bridge script too. */
  createWindow(options: WindowOptions & { settings?: PageSettings } = {}, isremote = false): Window {
    const { settings = { ...superWindowConfig, bridge: bridgeScript('home') }, ...windowOptions } = options;
    const { width = NORMAL_SIZE.width, height = NORMAL_SIZE.height } = windowOptions;
    const window = windows.create({
      minWidth: width,
      minHeight: height,
      title: runtimeConfig.appTitle,
      icon: join(STATIC_PATH, runtimeConfig.icon),
      ...windowOptions,
      width,
      height,
      ...toPageOptions(settings, studentAppConfig._getUserAgent()),
    });
    SuperWindow.initSuperWin(window);
    window.page.on('console-message', ({ text }) => feLogger(isremote ? '' : '【课前页 BW】', text));
    return window;
  },

  initSuperWin(window: Window): void {
    SuperWindow.eleWindowList.set(window.id, window);
    window.on('closed', () => SuperWindow.eleWindowList.delete(window.id));
    window.page.on('dom-ready', () => {
      // The page may be gone before the script has run.
      window.page.executeJavaScript(`globalThis.ele_winId = ${window.id}`).catch(() => {});
    });
  },

  getListenerWindow(id: number): Window | undefined {
    return windows.byId(id) ?? undefined;
  },
};
