import { application } from '../src/shell';
import { App } from './bridge';
import { businessHooks } from './business';
import { shellCore } from './shell-core';
import { initialize, load } from './start-up';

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
  application.start(setUp).catch(error => {
    console.error('The client can not start:', error);
    application.exit(1);
  });
  // Node loads its HTTP client with the first request: better now, while the browser starts, than before a window.
  fetch('data:,').catch(() => {});
});
