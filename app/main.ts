import { siteOf } from '../src/base/http/service-sites';
import { APPInitLog } from '../src/base/log/logger';
import { collectGarbage } from '../src/base/tools/garbage';
import { apis, renderProtocol } from '../src/config';
import { application, network } from '../src/shell';
import { isUntried, TRIED_VERSION } from '../src/shell/engine/find-browser';
import { quitTrialWithoutWindow } from '../src/update/hot/home-trial';
import { App } from './bridge';
import { businessHooks } from './business';
import { showFatalError } from './fatal-error';
import { shellCore } from './shell-core';
import { initialize, loadConfigAndLogs } from './start-up';

/** By then the client only waits for the browser to start. */
const WARM_UP_DELAY_MS = 50;

// The store, the logs and the browser's profile hold the student's session: other users of the computer can't read them.
process.umask(0o077);

loadConfigAndLogs();

let initialization: Promise<void> | undefined;
const app = new App({
  ...businessHooks,
  setup: () => {
    initialization = initialize();
  },
});

shellCore._whenLockCheck(() => {
  app.start();
  // The shell starts last, because its first event needs all listeners in place.
  application
    .start(initialization)
    .finally(logNewBrowser)
    .then(quitTrialWithoutWindow, error => {
      APPInitLog.error('The client can not start:', error);
      showFatalError(error);
      application.exit(1);
    });
  setTimeout(() => warmUp().catch(() => {}), WARM_UP_DELAY_MS);
});

/** Browsers update themselves. When the client has a new fault, the log shows whether a new browser may be its cause. */
function logNewBrowser(): void {
  const { chromium } = application.versions;
  if (isUntried(chromium))
    APPInitLog.info(
      `The browser ${chromium} is newer than version ${TRIED_VERSION}, the last that was tried`,
    );
}

/**
 * Makes the first request and the first garbage collection, both of which take longer than later ones. Done while the
 * browser starts, they don't delay a window.
 */
async function warmUp(): Promise<void> {
  siteOf(apis.DREM);
  await (await network.request({ url: renderProtocol.launch })).text();
  collectGarbage();
}
