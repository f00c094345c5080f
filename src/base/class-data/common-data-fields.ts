import type { Transferable } from '../../shell/types';
import type { CommonStore } from './common-store';

interface Field {
  /** Key in the store, where it isn't the field's name. */
  key?: string;
  /** Method names, where they aren't "get" and "set" with the field's name; null: none, or written out by hand. */
  get?: string | null;
  set?: string | null;
  /** The method that sets it also prints the value. */
  printsChanges?: true;
}

const byHand = null;
const regular = {};

/** What the pages of a class and the main process tell each other. Every field is a property and a pair of methods. */
const COMMON_DATA_FIELDS = {
  // lesson and room
  courseId: { printsChanges: true },
  lessonId: { printsChanges: true },
  lessonName: regular,
  liveRoomId: { get: byHand, printsChanges: true },
  streamRoomId: { printsChanges: true },
  uid: { printsChanges: true },
  appId: { printsChanges: true },
  token: regular,
  traceID: regular,
  groupId: regular,
  classId: regular,
  roomType: regular,
  /** 1 live, 2 recorded broadcast, 3 replay. */
  mixRoomType: { get: byHand },
  CurCourseType: regular,
  teachingType: { set: byHand },
  isMixRoom: regular,
  liveStage: regular,
  versionName: regular,
  versionCode: regular,
  showName: regular,

  // records of the service
  initRoomData: { get: 'getInitData', set: 'setInitData' },
  initData: { get: 'getInit', set: 'setInit' },
  ROOMINFO_DATA: { get: 'getRoomInfoData', set: 'setRoomInfoData' },
  CURRENT_ROOM: { get: 'getCurrentRoom', set: 'setCurrentRoom' },
  userList: { set: 'setUserlist' },
  baseData: regular,
  stuExtData: regular,
  policy: regular,
  pathInfo: regular,
  pathMode: regular,
  scsData: { get: byHand, set: null },
  streamConf: { set: byHand },
  studentTplConf: { get: byHand, set: byHand },
  interactConfAll: { set: byHand },
  styleConf: { get: 'getStyleConfAll', set: byHand },
  /** List of {name, status}, status 1 for on. */
  switchConfig: { get: byHand, set: byHand },
  enterData: regular,
  liveRoomExtraInfo: { get: byHand },
  classCommonData: { get: byHand },
  sanSDKInitData: regular,
  signData: regular,
  recommendData: regular,
  playData: { get: 'getPlaybackData', set: 'setPlaybackData' },
  preloadingData: regular,
  doubleCloudRules: { get: byHand },
  roomRatioValue: regular,
  uiConfig: regular,
  uiConfigPath: regular,
  scissorInfo: { get: byHand, set: byHand },

  // courseware
  courseWareData: regular,
  formatCourseWare: regular,
  coursewareDisasterFlag: regular,
  coursewareDisasterUserSwitch: regular,
  coursewareUrl: regular,
  coursewareOnlineUrl: regular,
  playbackCfgFile: regular,
  cocosFeUrl: { get: null, set: null },
  cocosUrl: { get: byHand },
  cocosSchultCoursePackagePath: regular,
  cocosVrellCoursewareAppPath: regular,
  cocosVrellCoursewareResourcePath: regular,
  CocosCoursePath: regular,
  cocosFrameCoursePackagePath: regular,
  /** Folder of the recorded signal file. */
  lbpSignalPath: regular,
  videoUrl: regular,
  lectureSwitch: regular,
  exerciseDone: regular,

  // playback
  currentPlaybackProgress: regular,
  maxPlaybackProgress: regular,
  isFinishLesson: regular,
  isFinishBox: regular,
  PlayBack_HALF_LIVE: regular,

  // interaction
  interactAnswerStatus: regular,
  operatedSignIds: { key: 'operated_signIds', get: byHand, set: byHand },
  signalrestore: regular,
  credit: regular,
  scoreStatus: regular,
  /** 1: the class is under teacher review. */
  qualityCheck: regular,
  dialogStatus: regular,
  RecommendButton: regular,
  ClassTestButton: regular,
  ClassTestData: regular,
  AutoSelectGroup: { get: 'getAutoGroup', set: 'setAutoGroup' },
  signInCalendarData: regular,
  signInPhotoPid: regular,

  // client and device
  lowDevice: regular,
  isPowerMode: regular,
  canKickOut: { get: 'getKickOut', set: 'setKickOut' },
  canFullscreen: regular,
  isPlayerLiveInit: { get: 'getPlayerLiveInit', set: 'setPlayerLiveInit' },
  aiStatus: { key: 'AI_STATUS' },
  aiCrash: { key: 'AI_CRASH' },
  enterRoomPageConfig: { key: 'ENTER_ROOM_CONFIG', get: null },
  enterRoomFlowConfig: { key: 'ENTER_ROOM_PAGE_FLOW', get: null },
} as const satisfies Record<string, Field>;

const FIELD_KEYS = new Set(Object.entries<Field>(COMMON_DATA_FIELDS).map(([name, { key = name }]) => key));
/** Whether the client and the room use this key. Under all other keys pages may store what they like. */
export const isClassField = (key: string): boolean => FIELD_KEYS.has(key);

type Fields = typeof COMMON_DATA_FIELDS;
type MethodName<F extends keyof Fields, Kind extends 'get' | 'set'> =
  Fields[F] extends Record<Kind, infer Name> ? Extract<Name, string> : `${Kind}${Capitalize<F>}`;

/** Pages can store any value under most names, so check a value after reading it. */
type FieldAccess = { -readonly [F in keyof Fields]: Transferable } & {
  [F in keyof Fields as MethodName<F, 'get'>]: () => Transferable;
} & { [F in keyof Fields as MethodName<F, 'set'>]: (value?: Transferable) => void };

const capitalize = (name: string) => name[0]!.toUpperCase() + name.slice(1);

/** The class that the table describes: every access goes to the store. */
function createAccessClass(): new (store: CommonStore) => FieldAccess {
  class Access {
    constructor(readonly store: CommonStore) {}
  }
  const define = (name: string, descriptor: PropertyDescriptor & ThisType<Access>) =>
    Object.defineProperty(Access.prototype, name, { configurable: true, ...descriptor });

  for (const [name, field] of Object.entries<Field>(COMMON_DATA_FIELDS)) {
    const {
      key = name,
      get = `get${capitalize(name)}`,
      set = `set${capitalize(name)}`,
      printsChanges,
    } = field;
    define(name, {
      enumerable: true,
      get() {
        return this.store.getLocalData(key);
      },
      set(value) {
        this.store.setLocalData(key, value);
      },
    });
    if (get) {
      define(get, {
        value() {
          return this.store.getLocalData(key);
        },
      });
    }
    if (set) {
      define(set, {
        value(value: unknown) {
          if (printsChanges) console.log(`${name}被设置为`, value);
          this.store.setLocalData(key, value);
        },
      });
    }
  }
  return Access as unknown as new (
    store: CommonStore,
  ) => FieldAccess;
}

export const CommonDataFields = createAccessClass();
