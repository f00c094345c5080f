import { BwManagerLog } from '../base/log/logger';
import { renderProtocol } from '../config';
import { grayControl } from '../settings/gray-control';
import type { Window } from '../shell/types';
import { OSKAL_KEY } from '../vocabulary';
import {
  endLaunchWindow,
  globalBwController,
  type LaunchWindow,
  launchWindow,
} from '../windows/launch-window';
import type { WindowController } from '../windows/window-controller';
import { type HomePageList, pageListURL } from './home-address';
import { BeforeClassWindow } from './home-window';

/** What a check for updates is told: the lifecycle event that asks for it, and the user or the lesson. */
export interface UpdateEvent {
  trigger: string;
  [detail: string]: unknown;
}
export interface UpdateCheck {
  IS_UPDATE?: 0 | 1;
  data?: unknown;
}
export interface UpdateWindowController extends WindowController {
  checkUpdate(event: UpdateEvent): Promise<UpdateCheck>;
  bootstrap(): void;
}

/** The named windows. Those of later layers are put in by `app`. */
export interface NamedWindows {
  launch: LaunchWindow;
  beforeClass: BeforeClassWindow;
  update?: UpdateWindowController;
  debug?: WindowController & { bootstrap(): void };
  action?: WindowController & { bootstrap(): void };
}

export class BwManager {
  readonly window: NamedWindows = { launch: launchWindow, beforeClass: new BeforeClassWindow() };

  launch(): void {
    this.window.launch.bootstrap();
  }

  beforeClass(): void {
    this.window.beforeClass.bootstrap();
    this.window.debug?.bootstrap();
  }

  async update(event: UpdateEvent): Promise<void> {
    const { update, beforeClass } = this.window;
    const { IS_UPDATE = 0 } = (await update?.checkUpdate(event)) ?? {};
    if (!IS_UPDATE) return;
    update?.bootstrap();
    beforeClass._hide();
    endLaunchWindow();
  }
}

export const bwManager = new BwManager();

/** The older generation's check for updates; `app` sets it when that flow is there. */
export const olderUpdateFlow = {
  check: async (_event: UpdateEvent): Promise<UpdateCheck> => ({ IS_UPDATE: 0 }),
};

/**
 * Stands between the client and its two generations of windows. The switch is read once: a later change of it must
 * not leave half of the client with the other generation's windows.
 */
export class WindowAdapter {
  private isBwManager: boolean | undefined;
  private olderHome: BeforeClassWindow | undefined;

  bootstrap(): boolean {
    this.isBwManager = Boolean(grayControl.queryGrayConfig(OSKAL_KEY.PC_BW_MANAGER));
    BwManagerLog.info(`当前用户使用了${this.isBwManager ? '新' : '原'}窗口管理器`);
    return this.isBwManager;
  }

  get bwManager(): boolean {
    return this.isBwManager ?? this.bootstrap();
  }

  /** The one home window, of whichever generation. */
  get home(): BeforeClassWindow {
    if (this.bwManager) return bwManager.window.beforeClass;
    this.olderHome ??= new BeforeClassWindow('old');
    return this.olderHome;
  }

  launchWindow(): void {
    if (this.bwManager) {
      BwManagerLog.info('[新窗口管理]: 启动窗口');
      bwManager.launch();
      return;
    }
    const window = globalBwController.createLaunch();
    globalBwController.bw.of(window.id)._loadURL(renderProtocol.launch);
    window.setSkipTaskbar(false);
  }

  beforeClassWindow(): void {
    if (!this.bwManager) {
      this.home.bootstrap();
      return;
    }
    BwManagerLog.info('[新窗口管理]: 课前窗口');
    bwManager.beforeClass();
  }

  beforeClassSecondInstance(argv: readonly string[]): void {
    BwManagerLog.info('课前窗口二次实例参数:', argv);
    this.home.secondInstance(argv);
  }

  beforeClassMainWindow(): Window | undefined {
    return this.home.getMainWindow();
  }

  beforeClassLoadURL(url: string): void {
    this.home.loadFormatWebURL(url);
  }

  beforeClassGetPageList(): HomePageList {
    return pageListURL();
  }

  async updateWindow(event: UpdateEvent): Promise<void> {
    if (!this.bwManager) {
      await olderUpdateFlow.check(event);
      return;
    }
    BwManagerLog.info('[新窗口管理]: 更新窗口');
    await bwManager.update(event);
  }

  /** Before a class: an update that is due opens over the hidden home window, and the class has to wait. */
  async checkUpdate(event: UpdateEvent): Promise<UpdateCheck> {
    if (!this.bwManager) return olderUpdateFlow.check(event);
    const { update, beforeClass } = bwManager.window;
    const result = (await update?.checkUpdate(event)) ?? { IS_UPDATE: 0 };
    BwManagerLog.info(`[新窗口管理]: 强升检查结果: ${JSON.stringify(result)}`);
    if (result.IS_UPDATE === 1) {
      beforeClass._hide();
      update?.bootstrap();
    }
    return result;
  }
}

export const windowAdapter = new WindowAdapter();
