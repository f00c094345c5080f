import { IpcLog } from '../../base/logger';
import { appState, STATE } from '../../base/state-hub';
import { apmTool } from '../../monitoring/apm';
import type { Window } from '../../shell/types';
import { IAPMToolPointName } from '../../vocabulary';

const NORMAL_SIZE = { width: 1070, height: 680 };

/** The page's title bar moves the window, but not while it fills the screen. */
const titleBarStyle = (isMaximized: boolean) => `
.win-header, .header-bg, #playerToolTopbar .lesson-name { -webkit-app-region: ${isMaximized ? 'no-drag' : 'drag'}; }
header .left, .win-header .operate-item, .win-header .left { -webkit-app-region: no-drag; }`;

/** Answers whether the window fills the screen now. */
export function toggleMaximized(window: Window): boolean {
  const fills = !window.isMaximized();
  IpcLog.info('v1', fills ? 'Max:窗口最大化' : 'Max:取消窗口最大化', window.id);
  appState.setState(STATE.HOME.IS_MAX, fills);
  window.setResizable(true);
  window.setMaximumSize(0, 0);
  if (fills) window.maximize();
  else {
    window.unmaximize();
    window.setSize(NORMAL_SIZE.width, NORMAL_SIZE.height);
    window.center();
  }
  window.setMovable(!fills);
  window.setResizable(false);
  window.page.insertCSS(titleBarStyle(fills)).catch(error => IpcLog.error('v1', 'Max: insertCSS', error));
  apmTool._log2APMV2({ point: IAPMToolPointName.MAX_WINDOW, isMax: fills ? 2 : 1 });
  return fills;
}

/** A missing or zero side takes the default. */
export function readSize(
  record: Record<string, unknown>,
  defaults: { width: number; height: number },
): [width: number, height: number] {
  return [Number(record.width) || defaults.width, Number(record.height) || defaults.height];
}

/** Leaves an error page: back to where the student came from, or out. */
export function goBackOrClose(window: Window): void {
  if (window.page.canGoBack()) window.page.goBack();
  else window.close();
}
