import { expect, test } from 'vitest';
import { IAppGlobalEventEnumV2 as Event, globalEventHub } from '../src/base/events/lifecycle-hub';
import { App, type HookMap, LifecycleHook, startListenHookEvent } from './hooks';

test("an event reaches the core's listeners before the hooks, and the start-up event triggers no hook", () => {
  const heard: unknown[] = [];
  const hooks = new LifecycleHook();
  const hookMap: HookMap & Record<string, unknown> = {
    setup: context => {
      heard.push(['setup', context]);
      globalEventHub.on(Event.APP_LOGIN, ({ uid }) => heard.push(['core', uid]));
      globalEventHub.emit(Event.APP_STARTUP);
    },
    loggedIn: context => heard.push(['loggedIn', context]),
    locked: () => heard.push('locked'),
    somethingElse: () => heard.push('unknown'),
  };
  const app = new App(hookMap, hooks);
  startListenHookEvent(hooks);
  app.loggedIn(() => heard.push('added later'));
  globalEventHub.emit(Event.APP_LOCK_SCREEN, true);
  globalEventHub.emit(Event.APP_LOGIN, { uid: 7 });

  expect(heard).toEqual([['setup', {}], ['core', 7], ['loggedIn', { uid: 7 }], 'added later']);
});
