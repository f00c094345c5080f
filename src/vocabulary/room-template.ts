/** How the service sets up a classroom: the student template with its interaction and style configurations. */
import { enumOf, type ValueOf } from './table';

export const StudentTplConfKey = enumOf(
  'selfDomain',
  'memberDomain',
  'funcDomainType',
  'interactConf',
  'styleConf',
);
export type StudentTplConfKey = ValueOf<typeof StudentTplConfKey>;

export const SwitchStatus = { HIDE: 0, SHOW: 1 } as const;
export type SwitchStatus = ValueOf<typeof SwitchStatus>;
export const WhetherPushStream = { UN_PUSH: 0, PUSH: 1 } as const;
export type WhetherPushStream = ValueOf<typeof WhetherPushStream>;
export const InspireType = { SCORE: 1, ENERGY: 2, HEART: 3 } as const;
export type InspireType = ValueOf<typeof InspireType>;
export const MemberShowType = { AVATAR: 1, VIDEO: 2 } as const;
export type MemberShowType = ValueOf<typeof MemberShowType>;
export const FuncDomainType = { CHART: 1, HAND: 2, CAMERA: 3 } as const;
export type FuncDomainType = ValueOf<typeof FuncDomainType>;

/** Entries of the interaction configuration. */
export const InteractConfKey = {
  playbackRecordProduce: 'playback_record_produce',
  teachType: 'teach_type',
  coursewareRatio: 'courseware_ratio',
  interactYesnoCard: 'interact_yesno_card',
  interactOptionCard: 'interact_option_card',
  interactBlankCard: 'interact_blank_card',
  interactLabel: 'interact_label',
  interactRed: 'interact_red',
  interactVote: 'interact_vote',
  interactSpeech: 'interact_speech',
  interactVideomic: 'interact_videomic',
  interactEyeexercise: 'interact_eyeexercise',
  interactVoice: 'interact_voice',
  interactInclassexam: 'interact_inclassexam',
  livestationGroupStrategy: 'livestation_group_strategy',
  livestationPinxuan: 'livestation_pinxuan',
  livestationSiginin: 'livestation_siginin',
  interactDistance: 'interact_distance',
  interactConcentration: 'interact_concentration',
  interactFocus: 'interact_focus',
} as const;
export type InteractConfKey = ValueOf<typeof InteractConfKey>;

/** Entries of the style configuration; six share their names with interactions but are records of their own. */
export const StyleConfKey = {
  teacherStreamconf: 'teacher_streamconf',
  fastmodeStudentStream: 'fastmode_student_stream',
  fastmodeOwnStream: 'fastmode_own_stream',
  hasLessonStatus: 'has_lesson_status',
  refreshBtnFuns: 'refresh_btn_funs',
  signoLocalSource: 'signo_local_source',
  signoLcsChannel: 'signo_lcs_channel',
  signoFilterBlacklist: 'signo_filter_blacklist',
  isliveConf: 'islive_conf',
  progressbarVisible: 'progressbar_visible',
  guideConfig: 'guide_config',
  netConfig: 'net_config',
  fastMode: 'fast_mode',
  helpCenter: 'help_center',
  speedSwitch: 'speed_switch',
  claritySwitch: 'clarity_switch',
  interactVoice: 'interact_voice',
  ipadAdapt: 'ipad_adapt',
  interactBlankCard: 'interact_blank_card',
  interactOptionCard: 'interact_option_card',
  interactRed: 'interact_red',
  interactSpeech: 'interact_speech',
  interactYesNoCard: 'interact_yesno_card',
} as const;
export type StyleConfKey = ValueOf<typeof StyleConfKey>;

export const TeacherStreamconf = { PULL: 0, URL: 1 } as const;
export const FastmodeStudentStream = { STOP: 0, CONTINUE: 1 } as const;
export const FastmodeOwnStream = { STOP: 0, CONTINUE: 1 } as const;
export const HasLessonStatus = { UN_USE: 0, USE: 1 } as const;
export const SignoLocalSource = { CLOSE: 0, OPEN: 1 } as const;
export const SignoLcsChannel = { CLOSE: 0, OPEN: 1 } as const;
export const ISliveConf = { HIDE: 0, LIVE: 1 } as const;
export const ProgressbarVisible = { HIDE: 0, SHOW: 1, AUTO: 2 } as const;
export const NetConfig = { CLOSE: 0, OPEN: 1 } as const;
export const StyleType = { LIVE: 0, REPLAY: 1 } as const;
export const BASE_HIDE_AND_SHOW = { HIDE: 0, SHOW: 1 } as const;
export const BASE_SHOW_AND_HIDE = { SHOW: 0, HIDE: 1 } as const;
export const FiveSecondsOrEnd = { FIVE_SECONDS_LATER: 0, UNTIL_THE_END: 1 } as const;
export const BASE_YES_AND_NO = { NO: 0, YES: 1 } as const;

export const StreamType = { RTC: 1, RTMP: 2 } as const;
export type StreamType = ValueOf<typeof StreamType>;
