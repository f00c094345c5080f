import { join } from 'node:path';
import { LaunchLog } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';
import { renderProtocol, runtimeConfig, STATIC_PATH } from '../config';
import { tracingInstance } from '../monitoring/reports/reports';
import type { Window, WindowOptions } from '../shell/types';
import type { PushTarget } from '../vocabulary/contracts/channel';
import type { LaunchPushes } from '../vocabulary/contracts/launch';
import { bridgeScript } from './bridge-scripts';
import { formatUnCode } from './loadable-address';
import { WindowController } from './window-controller';
import { WindowRegistry } from './window-registry';

/** The picture that the student sees until the home page is there. */
export class LaunchWindow extends WindowController {
  constructor() {
    super('launch');
  }

  bootstrap(): void {
    this.instance();
  }

  instance(): void {
    this._create(
      { ...createLaunchOptions(), minWidth: 960, minHeight: 600 },
      { isolation: true, bridge: bridgeScript('shell-page') },
    );
    this._loadURL(formatUnCode(renderProtocol.launch_new));
    this._listener();
    this.addEventListener();
  }

  addEventListener(): void {
    const { page } = this.currentWindow;
    const target: PushTarget<LaunchPushes> = page;
    page.on('did-finish-load', () => {
      target.send('Orvane:launch', runtimeConfig);
      reportLaunchTime();
    });
  }
}

export const launchWindow = new LaunchWindow();

/** The older window manager's factory; its launch window is all that is left of it. */
export const globalBwController = {
  bw: new WindowRegistry(),
  launchBw: null as Window | null,

  createLaunch(): Window {
    const window = this.bw._create({ ...createLaunchOptions(), skipTaskbar: true }, { plugins: true });
    this.bw.of(window.id)._listener('launch');
    window.page.on('did-finish-load', reportLaunchTime);
    this.launchBw = window;
    return window;
  },
};

/** Whether this is the launch window, of the older or of the newer window manager. */
export const isLaunchWindow = (window: Window): boolean =>
  window === globalBwController.launchBw || window === launchWindow.BW;

/** Closes the launch window, of either kind, once the home window is there. */
export function endLaunchWindow(): void {
  if (launchWindow.isOpen) launchWindow._destroy();
  const olderWindow = globalBwController.launchBw;
  if (olderWindow && !olderWindow.isDestroyed) globalBwController.bw._closeBw(olderWindow.id);
}

function createLaunchOptions(): WindowOptions {
  return {
    width: 960,
    height: 600,
    title: runtimeConfig.appTitle,
    icon: join(STATIC_PATH, runtimeConfig.icon),
    backgroundColor: runtimeConfig.appLaunchColor,
  };
}

/** Reports how long the student has waited for the picture. */
function reportLaunchTime(): void {
  const launchMs = Date.now() - appState.getState(STATE.PERFORMANCE.APP_READY_TIME);
  appState.setState(STATE.PERFORMANCE.TIME_LAUNCH_SHOW, launchMs);
  tracingInstance.log('launchtime', launchMs / 1000);
  tracingInstance.log('launchresult', 1);
  LaunchLog.info(`启动页打开时长：${launchMs / 1000}秒`);
}
