/** The business layer: what this product does at the moments of the client's life. */
import { inBackground } from '../src/base/log/background';
import { isCoreConfigMode } from '../src/config';
import {
  AppEvent,
  baseBeforeClassBvManager,
  hotUpdateManager,
  IAppGlobalEventEnumV2,
  logger,
} from './bridge';
import type { HookMap } from './hooks';

const { hotUpdate } = hotUpdateManager;
const { MainLogger } = logger;

const checkHotUpdate = () => inBackground('hot update', hotUpdate.toUpdate());

/** The core by itself, as developers start it. */
const coreHooks: HookMap = { loggedIn: checkHotUpdate, beforeAppQuit: () => hotUpdate.onAppQuit() };

export const businessHooks: HookMap = isCoreConfigMode
  ? coreHooks
  : {
      ...coreHooks,
      indexLaunched: followNetwork,
      loggedIn: () => {
        baseBeforeClassBvManager.execInit();
        checkHotUpdate();
      },
      beforeClassEnter: () => hotUpdate.abort(),
    };

/** The views over the home page need the network; the home page tells when it comes and goes. */
function followNetwork(): void {
  AppEvent.on(IAppGlobalEventEnumV2.APP_OFFLINE, () => {
    MainLogger.info('offline start');
    inBackground('closing views', baseBeforeClassBvManager.beforeClassBvSdk.destroyAllBV());
    MainLogger.info('offline end');
  });
  AppEvent.on(IAppGlobalEventEnumV2.APP_ONLINE, () => {
    MainLogger.info('online start');
    baseBeforeClassBvManager.recoverBeforeClassBVManager();
    MainLogger.info('online end');
  });
}
