import { BwManagerLog } from '../base/log/logger';
import { renderProtocol } from '../config';
import { grayControl } from '../settings/gray-control';
import type { Window } from '../shell/types';
import { OSKAL_KEY, type UpdateEvent } from '../vocabulary';
import { globalBwController, launchWindow } from '../windows/launch-window';
import type { HomePageList } from './home-address';
import { BeforeClassWindow } from './home-window';
import { upcalls } from './upcalls';

export class BwManager {
  readonly window = { launch: launchWindow, beforeClass: new BeforeClassWindow() };

  launch(): void {
    this.window.launch.bootstrap();
  }

  /** For code that is added to the client. */
  beforeClass(): void {
    this.window.beforeClass.bootstrap();
  }

  /** For code that is added to the client: offers an update, if there is one, in place of the home window. */
  async update(event: UpdateEvent): Promise<void> {
    await upcalls.checkUpdate(event);
  }
}

export const bwManager = new BwManager();

/**
 * Gives the rest of the client the windows of the right generation. The gray switch is read once, because a later
 * change of it would mix windows of both generations.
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
    if (this.bwManager) BwManagerLog.info('[新窗口管理]: 课前窗口');
    this.home.bootstrap();
    upcalls.registerDebugShortcut();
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
    return this.home.pageList;
  }
}

export const windowAdapter = new WindowAdapter();
