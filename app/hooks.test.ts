import { expect, test } from 'vitest';
import { IAppGlobalEventEnumV2 as Event, globalEventHub } from '../src/base/events/lifecycle-hub';
import { App, type HookMap, LifecycleHook, startListenHookEvent } from './hooks';

test("an event reaches the core's listeners before the hooks, and the start-up event triggers no hook", () => {
  const calls: unknown[] = [];
  const hooks = new LifecycleHook();
  const hookMap: HookMap & Record<string, unknown> = {
    setup: context => {
      calls.push(['setup', context]);
      globalEventHub.on(Event.APP_LOGIN, ({ uid }) => calls.push(['core', uid]));
      globalEventHub.emit(Event.APP_STARTUP);
    },
    loggedIn: context => calls.push(['loggedIn', context]),
    locked: () => calls.push('locked'),
    somethingElse: () => calls.push('unknown'),
  };
  const app = new App(hookMap, hooks);
  startListenHookEvent(hooks);
  app.loggedIn(() => calls.push('added later'));
  globalEventHub.emit(Event.APP_LOCK_SCREEN, true);
  globalEventHub.emit(Event.APP_LOGIN, { uid: 7 });

  expect(calls).toEqual([['setup', {}], ['core', 7], ['loggedIn', { uid: 7 }], 'added later']);
});
