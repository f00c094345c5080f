/**
 * Constants of a class's data that only its pages use; those shared with the main process are in `src/vocabulary`. Many
 * are for pages of the service, and nothing here reads them.
 */
import { enumOf, type ValueOf } from '../../../src/vocabulary/table';
import { ViewId as HostViewId } from '../../../src/vocabulary/views';

export {
  appType,
  CocosListEffective,
  coursewareDisasterFlag,
  coursewareDisasterUserSwitch,
  DestStatus,
  PackageType,
  upgrade,
} from '../../../src/vocabulary/preloading-codes';

export const MixRoomType = { LIVE: 1, LBP: 2, REPLAY: 3, AI: 4 } as const;
export const LessonRoomType = {
  NORMAL_ENGLISH: 4,
  NORMAL_MATH: 5,
  HALF_LIVE_MATH: 7,
  HALF_LIVE_ENGLISH: 8,
  SELF_STUDY: 9,
  LBP: 11,
} as const;
export const LecturerKind = { HX_LECTURER: 200, HX_FACE_TO_FACE: 202 } as const;
export const GuestRoomKind = { NORMAL_ROOM: 0, GUEST_ROOM: 1 } as const;
export const FullCode = { FULL: 3 } as const;
export const LiveMode = { teamLive: 0, sanLive: 1 } as const;

/** The class's signals that its pages act on. */
export const RoomSignalNo = {
  CommonCard: 36002,
  Praise: 36001,
  EnergyList: 32000,
  Skill: 36110,
  QuickReply: 36121,
  SIGNAL_83204: 83204,
  STAGE_ON: 83202,
  STAGE_OFF: 83203,
  SIGNAL_83205: 83205,
  START: 36104,
  END: 36105,
  CLOSE: 36106,
  PID: 10001,
  ENERGY: 83212,
  NEXT: 83213,
  RECORD: 83211,
} as const;
export const OpenUpdateClose = { Open: 1, Update: 3, Close: 5 } as const;

/** What the teacher can have the students do. */
export const InteractionCardId = {
  Micline: 0,
  JIANTIKU: 10,
  SubjectiveCard: 17,
  YesNoCard: 100,
  VoteCard: 101,
  FillBlankCard: 102,
  VoteResult: 103,
  SelectCard: 104,
  PraiseRank: 105,
  AnswerPraise: 106,
  RecordSummary: 107,
  OperateActivity: 108,
  GestureStatistical: 110,
  SpeakAll: 112,
  SittingDetect: 115,
  Wall: 120,
  ClassRoomEvaluate: 1003,
  Lottery: 1006,
} as const;

/** Keys of the class's general data. */
export const COMMON_BIZ_KEY = enumOf(
  'OPERATED_SIGNAL_CACHE_KEY',
  'isnm',
  'LOADING_ANIMATION_TYPE',
  'timeTracker',
  'currentQuality',
  'watchingToast',
  'VideoGuideCount',
  'isAIAccompany',
);

/** Switches of a class; an entry is {name, status}, and status 1 means on. */
export const SwitchConfigName = enumOf(
  'isNewInteractResult',
  'isNewLabelResult',
  'stopClassHeartbeat',
  'playbackChatMode',
  'luboSummary',
  'isnm',
  'raiseHandStatus',
  'isJzBanxue',
  'chatSwitch',
  'streamSwitch',
  'popupStatus',
  'AIDistinguishSwitch',
  'AutoSelectGroup',
  'brandLogo',
  'classFeedback',
  'emotWords',
  'allowPushStream',
  'AIAccompany',
  'meetingMode',
  'defaultAudio',
  'brandWatermark',
);
export type SwitchConfigName = ValueOf<typeof SwitchConfigName>;

export const ViewId = {
  ...HostViewId,
  teamName: 10015,
  chat: 10017,
  groupName: 10019,
  chatContent: 10020,
  chatInput: 10021,
  groupEnergy: 10022,
  chatContentTea: 10024,
  myPreview: 10025,
} as const;
export const ViewModuleName = {
  'my-video': 'myVideo',
  'my-preview': 'myPreview',
  'team-name': 'teamName',
  'group-energy': 'groupEnergy',
  'chat-room': 'chatRoom',
  'teacher-chat': 'teacherChat',
  commonUi: 'commonUi',
  'team-student': 'teamStudent',
  'group-name': 'groupName',
  'chat-content': 'chatContent',
  'chat-input': 'chatInput',
  'chat-content-tea': 'chatContentTea',
} as const;
export const TeacherPose = { stand: 1, sit: 2 } as const;
export const RoomRatioCode = { '16:9': 1, '4:3': 2 } as const;
export const RoomRatioText = enumOf('16:9', '4:3');
export const ViewCarrier = { IFRAME: 0, BV: 1 } as const;
export const ViewLifeStage = { beforeCreate: 0, created: 1, createError: 2, destroy: 3 } as const;

/** Kinds of courseware packages that pages name; the last five are themes. */
export const sourceType = {
  program: 1,
  lecture: 2,
  playback: 3,
  stream: 4,
  AIModel: 5,
  CocosUrl: 6,
  UiConfig: 9,
  lbpSignal: 10,
  skinInClass: 11,
  skinDownload: 12,
  skinInClassCurrency: 14,
  skinDownloadCurrency: 15,
  aiBanXue: 17,
} as const;
export type SourceType = ValueOf<typeof sourceType>;

export const AnswerConst = {
  MAX_ANSWER_CACHE: 3,
  ANSWER_STATUS: {
    NOANSWER: 1,
    WRONG: 2,
    RIGHT: 3,
    DIFFICULT: 1,
    SHEET_NOANSWER: 0,
    SHEET_ANSWER: 1,
    NEW_SUB_NOANSWER: -1,
    NEW_SUB_WRONG: 0,
    NEW_SUB_RIGHT: 1,
  },
  ANSWER_TYPE: {
    NOANSWER: 'noAnswer',
    QUICKERROR: 'quickError',
    CONTINUITYERROR: 'continuityError',
    CUMULATIVEERROR: 'cumulativeError',
    DIFFICULTRIGHT: 'difficultRight',
    ERRORTORIGHT: 'errorToRight',
    HANDSNOTMAI: 'handsNotMai',
    CONTINUITYRIGHT: 'continuityRight',
    CONTINUITYTHREERIGHT: 'continuityThreeRight',
    CONTINUITYFIVERIGHT: 'continuityFiveRight',
    CONTINUITYSEVENRIGHT: 'continuitySevenRight',
    DISTANCEISSHORT: 'distanceIsShort',
    ASSISTANTCHAT: 'assistantChat',
  },
} as const;
const { ANSWER_TYPE } = AnswerConst;

export const WarnClassOne = { INTERACTIVE: 1, AI_WARN: 2, TEACHER_CHAT: 3 } as const;
export const WarnClassTwo = {
  NOANSWER: 1,
  RIGHT: 2,
  ERROR: 3,
  DISTANCE_DETECTION: 4,
  TEACHER_CHAT: 5,
} as const;
export const WarnAction = {
  NOANSWER: 1,
  QUICKERROR: 2,
  CONTINUITYERROR: 3,
  CUMULATIVEERROR: 4,
  DIFFICULTRIGHT: 5,
  ERRORTORIGHT: 6,
  CONTINUITYRIGHT: 7,
  CONTINUITYTHREERIGHT: 8,
  CONTINUITYFIVERIGHT: 9,
  CONTINUITYSEVENRIGHT: 10,
  DISTANCEISSHORT: 11,
  TEACHER_CHAT: 12,
} as const;

const classifyWarning = (
  classOne: keyof typeof WarnClassOne,
  classTwo: keyof typeof WarnClassTwo,
  action: keyof typeof WarnAction,
) => ({
  warn_class_one: WarnClassOne[classOne],
  warn_class_two: WarnClassTwo[classTwo],
  warn_action: WarnAction[action],
});

/** How reports classify a warning, by the kind of answer that it follows. */
export const AnswerWarnMap: Readonly<Record<string, ReturnType<typeof classifyWarning>>> = {
  [ANSWER_TYPE.NOANSWER]: classifyWarning('INTERACTIVE', 'NOANSWER', 'NOANSWER'),
  [ANSWER_TYPE.QUICKERROR]: classifyWarning('INTERACTIVE', 'ERROR', 'QUICKERROR'),
  [ANSWER_TYPE.CONTINUITYERROR]: classifyWarning('INTERACTIVE', 'ERROR', 'CONTINUITYERROR'),
  [ANSWER_TYPE.CUMULATIVEERROR]: classifyWarning('INTERACTIVE', 'ERROR', 'CUMULATIVEERROR'),
  [ANSWER_TYPE.DIFFICULTRIGHT]: classifyWarning('INTERACTIVE', 'RIGHT', 'DIFFICULTRIGHT'),
  [ANSWER_TYPE.ERRORTORIGHT]: classifyWarning('INTERACTIVE', 'RIGHT', 'ERRORTORIGHT'),
  [ANSWER_TYPE.CONTINUITYRIGHT]: classifyWarning('INTERACTIVE', 'RIGHT', 'CONTINUITYRIGHT'),
  [ANSWER_TYPE.CONTINUITYTHREERIGHT]: classifyWarning('INTERACTIVE', 'RIGHT', 'CONTINUITYTHREERIGHT'),
  [ANSWER_TYPE.CONTINUITYFIVERIGHT]: classifyWarning('INTERACTIVE', 'RIGHT', 'CONTINUITYFIVERIGHT'),
  [ANSWER_TYPE.CONTINUITYSEVENRIGHT]: classifyWarning('INTERACTIVE', 'RIGHT', 'CONTINUITYSEVENRIGHT'),
  [ANSWER_TYPE.DISTANCEISSHORT]: classifyWarning('AI_WARN', 'DISTANCE_DETECTION', 'DISTANCEISSHORT'),
  [ANSWER_TYPE.ASSISTANTCHAT]: classifyWarning('TEACHER_CHAT', 'TEACHER_CHAT', 'TEACHER_CHAT'),
};
