import { enumOf, type ValueOf } from './table';

/**
 * Events that the main process announces on its lifecycle hub. The event's name is the value, not the member's name.
 */
export const IAppGlobalEventEnumV2 = {
  ACTIVATE: 'ACTIVATE',
  APP_BEFORE_QUIT: 'APP_BEFORE_QUIT',
  APP_WILL_QUIT: 'APP_WILL_QUIT',
  CHILD_PROCESS_GONE: 'CHILD_PROCESS_GONE',
  RENDER_PROCESS_GONE: 'RENDER_PROCESS_GONE',
  APP_CERTIFICATE_ERROR: 'APP_CERTIFICATE_ERROR',
  APP_LOCK_SCREEN: 'APP_LOCK_SCREEN',
  APP_UNLOCK_SCREEN: 'APP_UNLOCK_SCREEN',
  APP_SUSPEND: 'APP_SUSPEND',
  APP_RESUME: 'APP_RESUME',
  APP_STARTUP: 'START_UP',
  APP_READY: 'APP_READY',
  APP_LOGIN: 'LOGIN',
  APP_LOGOUT: 'LOGOUT',
  APP_BEFORE_CLASSENTER: 'APP_BEFORE_CLASSENTER',
  APP_CLASSENTER: 'CLASS_ENTER',
  APP_BEFORE_CLASSEXIT: 'APP_BEFORE_CLASSEXIT',
  APP_CLASSEXIT: 'CLASS_EXIT',
  APP_QUIT: 'APP_QUIT',
  APP_ONLINE: 'APP_ONLINE',
  APP_OFFLINE: 'APP_OFFLINE',
  APP_UPDATE: 'APP_UPDATE',
  APP_CRASHCAPTURED: 'APP_CRASHCAPTURED',
  APP_ERRORCAPTURED: 'APP_ERRORCAPTURED',
  CATCH_ERROR_METHOD: 'CATCH_ERROR_METHOD',
  TASK_ERROR: 'TASK_ERROR',
  STAGE_CHANGED: 'STAGE_CHANGED',
  APP_INDEXED_LAUNCHED: 'APP_INDEXED_LAUNCHED',
  APP_REENTER_ROOM: 'APP_REENTER_ROOM',
} as const;
export type IAppGlobalEventEnumV2 = ValueOf<typeof IAppGlobalEventEnumV2>;

/** The hooks of the application object. */
export const ILifeCycleEnum = enumOf(
  'setup',
  'appReady',
  'indexLaunched',
  'loggedIn',
  'beforeClassEnter',
  'classEntered',
  'beforeClassExit',
  'classExited',
  'beforeAppQuit',
  'appQuitted',
  'crashCaptured',
  'errorCaptured',
  'updateTriggered',
  'locked',
  'unlocked',
);
export type ILifeCycleEnum = ValueOf<typeof ILifeCycleEnum>;

export const IAPPStageEnum = enumOf(
  'NORMAL',
  'START_UP',
  'APP_READY',
  'APP_INIT',
  'APP_INDEX_PAGE',
  'APP_ENTER_ROOM',
  'APP_IN_ROOM',
);
export type IAPPStageEnum = ValueOf<typeof IAPPStageEnum>;

/** The two kinds of request that go through the stage machine (`src/classroom/entry`). */
export const IEntryEnum = enumOf('GoClassRoomEntry', 'ExitRoomEntry');
export type IEntryEnum = ValueOf<typeof IEntryEnum>;
