import { inBackground } from '../base/log/background';
import { BeforeClassLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { runtimeConfig } from '../config';
import type { Window } from '../shell/types';
import { startExerciseBook } from './exercise';
import { HomePage } from './home-page';
import { noteHomeSession } from './session-cookies';
import { beforeClassBvManager } from './views/before-class-view-manager';
import { CommonBVBIZ } from './views/common-views';
import { windowAdapter } from './window-adapter';

const commonBVBIZ = new CommonBVBIZ(beforeClassBvManager, () => windowAdapter.bwManager);

/** One of the services over the home window. The next begins when it has started. */
export interface HomeService {
  name: string;
  start(window: Window): void | Promise<void>;
}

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
  { name: 'pages that the home page opens over itself', start: () => commonBVBIZ.bootstrap() },
  { name: 'exercise book', start: startExerciseBook },
]);

/** Opens the home window and starts what belongs to it; once in a process. */
export class BeforeZozodAddex {
  mainWindow: Window | undefined;
  page: HomePage | undefined;

  constructor(private readonly business: BeforeClassBiz = beforeClassBiz) {}

  async bootstrap(): Promise<void> {
    BeforeClassLog.info('BeforeZozodAddex bootstrap');
    this.startBeforeClassWindow();
    inBackground('session of the last run', noteHomeSession());
    this.mainWindow = windowAdapter.beforeClassMainWindow();
    if (this.mainWindow) this.page = new HomePage(this.mainWindow);
    const { disableBeforeBiz } = runtimeConfig;
    if (disableBeforeBiz) {
      BeforeClassLog.info(`禁用课前业务逻辑 disableBeforeBiz=${disableBeforeBiz}`);
    } else if (this.mainWindow) {
      await this.business.bootstrap(this.mainWindow);
    }
  }

  private startBeforeClassWindow(): void {
    try {
      windowAdapter.beforeClassWindow();
    } catch (error) {
      BeforeClassLog.error('BeforeZozodAddex bootstrap error:', messageOf(error));
    }
  }
}

export const home = new BeforeZozodAddex();
