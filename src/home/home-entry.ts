import { BeforeClassLog } from '../base/logger';
import { ipcInit, isolatedInit } from '../bridge/host/start';
import { runtimeConfig } from '../config';
import type { Window } from '../shell/types';
import { beforeClassBvManager, connectHomeWindow, windowAdapter } from '../windows';

/** One of the services over the home window. The next begins when it has started. */
export interface HomeService {
  name: string;
  start(window: Window): void | Promise<void>;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** What a student can do before class, beside the home page itself. */
export class BeforeClassBiz {
  constructor(
    /** In this order; later ones build on earlier ones. */
    private readonly services: readonly HomeService[],
  ) {}

  /** A service that cannot start keeps those after it from starting; the home page works without them. */
  async bootstrap(window: Window): Promise<void> {
    BeforeClassLog.info('BeforeClass biz bootstrap');
    for (const { name, start } of this.services) {
      try {
        await start(window);
      } catch (error) {
        BeforeClassLog.error('BeforeClass biz bootstrap failed', name, messageOf(error));
        return;
      }
    }
  }
}

export const beforeClassBiz = new BeforeClassBiz([
  { name: 'views over the home page', start: window => beforeClassBvManager.bootstrap(window) },
]);

/** Opens the home window and starts what belongs to it; once in a process. */
export class BeforeZozodAddex {
  mainWindow: Window | undefined;

  constructor(private readonly business: BeforeClassBiz = beforeClassBiz) {}

  async bootstrap(): Promise<void> {
    BeforeClassLog.info('BeforeZozodAddex bootstrap');
    this.startBeforeClassWindow();
    this.mainWindow = windowAdapter.beforeClassMainWindow();
    const { disableBeforeBiz } = runtimeConfig;
    if (disableBeforeBiz) {
      BeforeClassLog.info(`禁用课前业务逻辑 disableBeforeBiz=${disableBeforeBiz}`);
    } else if (this.mainWindow) {
      await this.business.bootstrap(this.mainWindow);
    }
  }

  private startBeforeClassWindow(): void {
    try {
      connectHomeWindow({ startPageActions });
      windowAdapter.beforeClassWindow();
    } catch (error) {
      BeforeClassLog.error('BeforeZozodAddex bootstrap error:', messageOf(error));
    }
  }
}

export const home = new BeforeZozodAddex();

/** Before the home page can call: its calls have somebody to answer them. */
function startPageActions(): void {
  if (windowAdapter.bwManager) isolatedInit();
  else ipcInit();
}
