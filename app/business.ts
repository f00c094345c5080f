/**
 * The business layer: what this product does on events in the client's life, such as a sign-in or the way into a class.
 */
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
      indexLaunched: closeViewsWhileOffline,
      loggedIn: () => {
        baseBeforeClassBvManager.execInit();
        checkHotUpdate();
      },
      beforeClassEnter: () => hotUpdate.abort(),
    };

/** Closes the views over the home page when it reports that the network is lost, because they need the network. */
function closeViewsWhileOffline(): void {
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
