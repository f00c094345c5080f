import { siteOf } from '../src/base/http/service-sites';
import { APPInitLog } from '../src/base/log/logger';
import { collectGarbage } from '../src/base/tools/garbage';
import { apis, renderProtocol } from '../src/config';
import { application, network } from '../src/shell';
import { expectWindow } from '../src/update/hot/home-trial';
import { App } from './bridge';
import { businessHooks } from './business';
import { showFatalError } from './fatal-error';
import { shellCore } from './shell-core';
import { initialize, load } from './start-up';

/** By then the browser's process is on its way, and the client has little to do. Milliseconds. */
const BROWSER_STARTS = 50;

// The store, the logs and the browser's profile hold the student's session: other users of the computer can't read them.
process.umask(0o077);

load();

let setUp: Promise<void> | undefined;
const app = new App({
  ...businessHooks,
  setup: () => {
    setUp = initialize();
  },
});

shellCore._whenLockCheck(() => {
  app.start();
  // Only now is everything there that the shell's first announcement sets off.
  application.start(setUp).then(expectWindow, error => {
    APPInitLog.error('The client can not start:', error);
    showFatalError(error);
    application.exit(1);
  });
  setTimeout(() => warmUp().catch(() => {}), BROWSER_STARTS);
});

/**
 * The first request costs more than all later ones, and so does the first collection of garbage, which finds all that
 * loading has left: better while the browser starts than before a window.
 */
async function warmUp(): Promise<void> {
  siteOf(apis.DREM);
  await (await network.request({ url: renderProtocol.launch })).text();
  collectGarbage();
}
