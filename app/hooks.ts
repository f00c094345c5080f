import { globalEventHub, IAppGlobalEventEnumV2 } from '../src/base/events/lifecycle-hub';
import { perfManager } from '../src/monitoring/reports/reports';
import { ILifeCycleEnum } from '../src/vocabulary';
import { shellCore } from './shell-core';

/** Called with the first argument of the event that triggers it. Its result is not awaited. */
export type Hook = (context?: unknown) => unknown;
export type HookMap = Partial<Record<ILifeCycleEnum, Hook>>;

export class LifecycleHook {
  private hooks: Partial<Record<ILifeCycleEnum, Hook[]>> = {};

  /** Keys that name no hook are ignored. */
  _bootstrap(config: HookMap): void {
    this.hooks = {};
    for (const name of Object.values(ILifeCycleEnum)) {
      if (config[name]) this._registerHook(name, config[name]);
    }
  }

  _registerHook(name: ILifeCycleEnum, hook: Hook): void {
    this.hooks[name] = [...(this.hooks[name] ?? []), hook];
  }

  _triggerHook(name: ILifeCycleEnum, context?: unknown): void {
    console.log(`---------------------triggerHook = ${name} ---------------------`);
    for (const hook of this.hooks[name] ?? []) hook(context);
  }
}

export const lifecycle = new LifecycleHook();

/** Events, and the hooks that they trigger, in the order of their subscription. */
const HOOKS_BY_EVENT = [
  [IAppGlobalEventEnumV2.APP_READY, ILifeCycleEnum.appReady],
  [IAppGlobalEventEnumV2.APP_INDEXED_LAUNCHED, ILifeCycleEnum.indexLaunched],
  [IAppGlobalEventEnumV2.APP_BEFORE_CLASSENTER, ILifeCycleEnum.beforeClassEnter],
  [IAppGlobalEventEnumV2.APP_CLASSENTER, ILifeCycleEnum.classEntered],
  [IAppGlobalEventEnumV2.APP_BEFORE_CLASSEXIT, ILifeCycleEnum.beforeClassExit],
  [IAppGlobalEventEnumV2.APP_CLASSEXIT, ILifeCycleEnum.classExited],
  [IAppGlobalEventEnumV2.APP_BEFORE_QUIT, ILifeCycleEnum.beforeAppQuit],
  [IAppGlobalEventEnumV2.APP_QUIT, ILifeCycleEnum.appQuitted],
  [IAppGlobalEventEnumV2.RENDER_PROCESS_GONE, ILifeCycleEnum.crashCaptured],
  [IAppGlobalEventEnumV2.APP_UPDATE, ILifeCycleEnum.updateTriggered],
  [IAppGlobalEventEnumV2.APP_LOGIN, ILifeCycleEnum.loggedIn],
] as const;

/** The set-up runs first, so that on every announcement the core's own listeners come before the hooks. */
export function startListenHookEvent(hooks = lifecycle): void {
  hooks._triggerHook(ILifeCycleEnum.setup, {});
  for (const [event, hook] of HOOKS_BY_EVENT) {
    globalEventHub.on(event, (...payload: unknown[]) => hooks._triggerHook(hook, payload[0]));
  }
}

/** The application: functions that run as hooks, on events in the client's life. */
export class App {
  constructor(
    hookMap: HookMap,
    private readonly hooks = lifecycle,
  ) {
    perfManager.mark('importEnd');
    hooks._bootstrap(hookMap);
    perfManager.mark('initHookAndStage');
  }

  /** No hook may run in a second start of the client. `main.ts` has checked that before, but this doesn't rely on it. */
  start(): void {
    shellCore._whenLockCheck(() => startListenHookEvent(this.hooks));
  }

  readonly setup = this.createAdder('setup');
  readonly appReady = this.createAdder('appReady');
  readonly indexLaunched = this.createAdder('indexLaunched');
  readonly loggedIn = this.createAdder('loggedIn');
  readonly beforeClassEnter = this.createAdder('beforeClassEnter');
  readonly classEntered = this.createAdder('classEntered');
  readonly beforeClassExit = this.createAdder('beforeClassExit');
  readonly classExited = this.createAdder('classExited');
  readonly beforeAppQuit = this.createAdder('beforeAppQuit');
  readonly appQuitted = this.createAdder('appQuitted');
  readonly crashCaptured = this.createAdder('crashCaptured');
  readonly errorCaptured = this.createAdder('errorCaptured');
  readonly updateTriggered = this.createAdder('updateTriggered');
  readonly locked = this.createAdder('locked');
  readonly unlocked = this.createAdder('unlocked');

  private createAdder(name: ILifeCycleEnum) {
    return (hook: Hook): void => this.hooks._registerHook(name, hook);
  }
}
