/** The business layer: what this product does at the moments of the client's life. */
import { inBackground } from '../src/base/background';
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

export const businessHooks: HookMap = {
  indexLaunched: followNetwork,
  loggedIn: () => {
    baseBeforeClassBvManager.execInit();
    inBackground('hot update', hotUpdate.toUpdate());
  },
  beforeClassEnter: () => hotUpdate.abort(),
  beforeAppQuit: () => hotUpdate.onAppQuit(),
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
