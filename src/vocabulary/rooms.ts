import { enumOf, type ValueOf } from './table';

/** An enum, because that also has the names by number: `RoomType[121]` is "MIX_ROOM". */
export enum RoomType {
  MIX_ROOM_LIVE = 120,
  MIX_ROOM = 121,
  MIX_ROOM_OFFLINE = 122,
  SAN_LIVE = 123,
  SAN_OFFLINE = 124,
  LBP = 11,
  AI = 12,
}

/** Who asks to leave a class. */
export const ExitRoomType = enumOf(
  'fromActionV1',
  'fromActionV1Playback',
  'fromActionV2',
  'fromWindowClose',
  'fromWindowCrash',
  'fromActionDispatch',
);
export type ExitRoomType = ValueOf<typeof ExitRoomType>;

/**
 * Dispatched on the document of a room's page when the student closes the window, by its cross or by Alt+F4. A page
 * that calls `preventDefault` keeps the window open and asks the student itself; after a yes, it leaves the room as its
 * own button does. While that question is open, the page doesn't prevent the event again, so that a second try always
 * closes.
 */
export const CLOSE_WANTED = 'closewanted';

/** How the current class is being left. */
export const ExitRoomCloseType = { origin: 1, crash: 2, action: 3 } as const;
export type ExitRoomCloseType = ValueOf<typeof ExitRoomCloseType>;

/** Stages that classroom pages report. */
export const PC_STAGE_ENUM = {
  LAUNCH_PAGE: 'LAUNCH_PAGE',
  BEFORE_CLASS: 'BEFORE_CLASS',
  ENTER: 'enter',
  INIT: 'INIT',
  ENTER_ROOM_ING: 'ENTER_ROOM_ING',
  ENTER_ROOM_LOADED: 'ENTER_ROOM_LOADED',
  ENTER_ROOM_READY: 'ENTER_ROOM_READY',
  AFTER_CLASS: 'AFTER_CLASS_LIVE',
  BEFORE_CLASS_LIVE: 'BEFORE_CLASS_LIVE',
  SAN_LIVE_GO2_LIVE: 'SAN_LIVE_GO2_LIVE',
  SWITCH_ROOM: 'SWITCH_ROOM',
  CLASS_ROOM: 'CLASS_ROOM',
  EXIT_ROOM: 'EXIT_ROOM',
} as const;
export type PC_STAGE_ENUM = ValueOf<typeof PC_STAGE_ENUM>;

/** Steps on the way into class. Pages register an address for each; a step without one shows the page of INIT. */
export const GoRoomStep = { INIT: 'init', GROUP: 'group', DOWNLOAD: 'download' } as const;

/** Key of the room address in a room configuration. */
export const GO_CLASSROOM_URL_KEY = 'enter';

export const MIX_ROOM_STEP_TYPE = { DIRECT: 1, SIGN: 2, GROUP: 3, SING_AND_GROUP: 4 } as const;
export type MIX_ROOM_STEP_TYPE = ValueOf<typeof MIX_ROOM_STEP_TYPE>;

export const TeacherType = { STAND: 1, SIT: 2 } as const;
export type TeacherType = ValueOf<typeof TeacherType>;

/** What the AI classroom page asks of the question player. */
export const IAISignalAction = { SEND: 'send', CLOSE: 'close' } as const;
export type IAISignalAction = ValueOf<typeof IAISignalAction>;
