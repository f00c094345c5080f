/**
 * A class's data for pages whose host object carries none: overlays, and pages outside the client. It has the members
 * that classroom pages use of the host's class data, with fixed beginnings, and forgets everything with the page.
 */
import { SwitchStatus, WhetherPushStream } from '../../../src/vocabulary/room-template';
import { MIX_ROOM_STEP_TYPE, TeacherType } from '../../../src/vocabulary/rooms';
import { MixRoomType } from '../vocabulary/class-data';
import { DefaultRoomLayout } from './layout';

export type Settings = Record<string, unknown>;
export interface SwitchEntry {
  name: string;
  status?: number;
}
export interface StudentTemplate {
  interactConf?: unknown;
  styleConf?: unknown;
  [part: string]: unknown;
}
interface StreamConf {
  appId?: string;
  token?: string;
  streamRoomId?: string;
  [setting: string]: unknown;
}
interface StatusUpdate {
  livingScenes?: unknown;
  status?: unknown;
  userList?: Settings[];
}

const DOMAIN_SWITCHES = { vipTag: 1, title: 1, name: 1, inspire: 1 };
const OFF = { show_switch: 0 };
const ON = { show_switch: 1 };

/** What each field holds when the page loads, by the names under which general data is asked for. */
function beginnings() {
  return {
    courseId: 0,
    lessonId: 0,
    liveRoomId: 0,
    uid: 0 as number | string,
    traceID: '',
    policy: '' as unknown,
    pathInfo: '' as unknown,
    pathMode: '' as unknown,
    liveStage: '' as unknown,
    stuExtData: undefined as unknown,
    teachingType: TeacherType.SIT as unknown,
    versionName: '',
    streamRoomId: '',
    appId: '',
    token: '',
    lessonName: '',
    versionCode: 0,
    groupId: 0,
    classId: 0,
    canKickOut: true,
    ROOMINFO_DATA: [] as unknown,
    CURRENT_ROOM: undefined as Settings | undefined,
    scsData: {
      protoVersion: 1,
      product: 'kelt',
      lcsVersion: 7,
      extra: { role: 2, courseid: 0, lessonid: 0, scs_version: 2, courseType: 2, liveRoomId: 0 },
    } as Settings,
    userList: [] as Settings[],
    initRoomData: undefined as Settings | undefined,
    initData: undefined as Settings | undefined,
    switchConfig: [] as SwitchEntry[],
    coursewareDisasterFlag: undefined as unknown,
    mixRoomType: MixRoomType.LIVE as number,
    mixRoomVideoInfo: {
      videoAddress: '',
      transparentJson: '',
      definition: '',
      currentVideoProgress: 0,
      maxVideoProgress: 0,
      isFinishLesson: 0,
      isFinishBox: 0,
      banxueCountDown: 0,
    } as Settings,
    mixRoomStepType: MIX_ROOM_STEP_TYPE.DIRECT as number,
    interactAnswerStatus: undefined as unknown,
    uiConfigPath: undefined as unknown,
    uiConfig: DefaultRoomLayout as unknown,
    CocosCoursePath: undefined as unknown,
    lbpSignalPath: undefined as unknown,
    videoUrl: undefined as unknown,
    scissorInfo: undefined as unknown,
    credit: undefined as unknown,
    signalrestore: undefined as unknown,
    qualityCheck: undefined as unknown,
    baseData: undefined as unknown,
    classCommonData: undefined as unknown,
    studentTplConf: {
      selfDomain: { showSwitch: DOMAIN_SWITCHES, inspireType: 1, whetherPushStream: WhetherPushStream.PUSH },
      memberDomain: { showSwitch: DOMAIN_SWITCHES, inspireType: 1, memberShowType: 1 },
      funcDomainType: 1,
      interactConf: '',
      styleConf: '',
    } as StudentTemplate,
    interactConfAll: {} as Settings,
    styleConf: {
      teacher_streamconf: { type: 1 },
      fastmode_student_stream: { audio: 0, video: 0 },
      fastmode_own_stream: { preview: 0, audio: 0, video: 0 },
      has_lesson_status: { type: 0 },
      refresh_btn_funs: { statusloop: 0 },
      signo_local_source: { type: 1 },
      signo_lcs_channel: { type: 0 },
      signo_filter_blacklist: {},
      guide_config: { show_switch: 0, guide_style: 0 },
      net_config: OFF,
      progressbar_visible: { type: 2 },
      islive_conf: { type: 0 },
      fast_mode: ON,
      help_center: ON,
      speed_switch: OFF,
      fullscreen_switch: ON,
      clarity_switch: OFF,
      interact_voice: { historySwitch: 1 },
      ipad_adapt: { adaptSwitch: 0 },
      interact_blank_card: { answerResultStyle: 0 },
      interact_option_card: { answerResultStyle: 0 },
      interact_red: {
        clickRedShowListSwitch: 0,
        clickRedFirstAnswerSwitch: 1,
        normalRedFirstAnswerSwitch: 1,
      },
      interact_speech: { showType: 0 },
      interact_yesno_card: { showType: 0 },
      playback_play_invisible: { type: 1 },
      playback_complete_prompt: { type: 1 },
      show_not_watching_toast: OFF,
    } as Settings,
    streamConf: { appId: '', token: '', streamRoomId: '', streamType: 1, streamId: 1 } as StreamConf,
    roomRatioValue: { isSitRoom43: true, isSitRoom169: false },
    isPlayerLiveInit: undefined as unknown,
    liveRoomExtraInfo: undefined as unknown,
    isLowDevice: 0 as unknown,
    canFullscreen: true,
    isnm: false,
  };
}
type Fields = ReturnType<typeof beginnings>;

/** How a setter's line in the log begins; the value follows. `as` tells how it is written. */
interface Line {
  head: string;
  as?: 'json' | 'secret';
}
const changed = (label: string, as?: Line['as']): Line => ({
  head: `[CommonData]: base数据${label}被设置为`,
  as,
});

/** Members that only read and write a field: "getLessonId" and "setLessonId" for the row `LessonId`. */
const MEMBERS = {
  CourseId: ['courseId', changed('courseId')],
  LessonId: ['lessonId', changed('lessonId')],
  TraceID: ['traceID', changed('TraceID')],
  Policy: ['policy', changed('policy')],
  PathInfo: ['pathInfo', changed('pathInfo')],
  PathMode: ['pathMode', changed('pathMode')],
  LiveStage: ['liveStage', changed('liveStage')],
  StuExtData: ['stuExtData', changed('stuExtData')],
  VersionName: ['versionName', changed('versionName')],
  StreamRoomId: ['streamRoomId', changed('streamRoomId')],
  AppId: ['appId', changed('appId')],
  Token: ['token', changed('token', 'secret')],
  LessonName: ['lessonName', changed('lessonName')],
  VersionCode: ['versionCode', changed('versionCode')],
  GroupId: ['groupId', changed('groupId')],
  ClassId: ['classId', changed('classId')],
  RoomInfoData: ['ROOMINFO_DATA', changed('roomInfo', 'json')],
  CurrentRoom: ['CURRENT_ROOM', changed('CURRENT_ROOM')],
  InitData: ['initRoomData', changed('initdata', 'json')],
  Init: ['initData', changed('init', 'json')],
  CoursewareDisasterFlag: ['coursewareDisasterFlag', changed('coursewareDisasterFlag')],
  MixRoomType: ['mixRoomType', changed('mixRoomType')],
  MixRoomVideoInfo: ['mixRoomVideoInfo', { head: '[CommonData]: mixRoomVideoInfo ' }],
  InteractAnswerStatus: ['interactAnswerStatus', changed('interactAnswerStatus', 'json')],
  UiConfigPath: ['uiConfigPath', changed('uiConfigPath')],
  UiConfig: ['uiConfig', changed('uiConfig')],
  CocosCoursePath: ['CocosCoursePath', changed('CocosCoursePath')],
  Credit: ['credit', changed('credit')],
  Signalrestore: ['signalrestore', changed('SignalRestore')],
  QualityCheck: ['qualityCheck', changed('qualityCheck')],
  BaseData: ['baseData', changed('baseData')],
  ClassCommonData: [
    'classCommonData',
    { head: '[CommonData]:base数据 setClassCommonData 被设置为', as: 'json' },
  ],
  RoomRatioValue: ['roomRatioValue', { head: '[CommonData]:base数据setRoomRatioValue被设置为', as: 'json' }],
  PlayerLiveInit: ['isPlayerLiveInit'],
  LiveRoomExtraInfo: ['liveRoomExtraInfo'],
  LowDevice: ['isLowDevice'],
  CanFullscreen: ['canFullscreen'],
} as const satisfies Record<string, readonly [field: keyof Fields, line?: Line]>;

type Members = typeof MEMBERS;
type Plain = { [M in keyof Members as `get${M}`]: () => Fields[Members[M][0]] } & {
  [M in keyof Members as `set${M}`]: (value: Fields[Members[M][0]]) => void;
};

export type ClassData = ReturnType<typeof createClassData>;

/** The service sends an empty list as an empty record. */
export const listOf = <Entry>(value: unknown): Entry[] => (Array.isArray(value) ? value : []);

export function createClassData() {
  const fields = beginnings();
  const shades: { name: string; handler(left: number): void }[] = [];

  function write(field: keyof Fields, value: unknown, line?: Line): void {
    if (line) console.log(line.head + shown(value, line.as));
    Object.assign(fields, { [field]: value });
  }

  const plain = Object.fromEntries(
    Object.entries(MEMBERS).flatMap(([name, [field, line]]: [string, readonly [keyof Fields, Line?]]) => [
      [`get${name}`, () => fields[field]],
      [`set${name}`, (value: unknown) => write(field, value, line)],
    ]),
  ) as Plain;

  const switches = (name?: string) =>
    name ? fields.switchConfig.find(entry => entry.name === name) : fields.switchConfig;
  const setSwitches = (list: SwitchEntry[]) =>
    write('switchConfig', listOf(list), changed('switchConfig', 'json'));

  const data = {
    ...plain,
    getLiveRoomId: () => Number(fields.liveRoomId),
    setLiveRoomId: (id: number) => write('liveRoomId', id, changed('liveRoomId')),
    getUid() {
      console.log(`[CommonData]: 获取自已的uid${fields.uid}`);
      return fields.uid;
    },
    setUid: (uid: number | string) => write('uid', uid, changed('uid')),
    getScSData: () => fields.scsData,
    getTeachingType: () => fields.teachingType,
    /** As the class's interaction table has it. */
    setTeachingType(): void {
      const { teachType } = data.getInteractConf('teach_type').value;
      console.log('[CommonData]: 授课类型', teachType);
      fields.teachingType = teachType;
    },

    getKickOut() {
      console.log(`[CommonData]: 获取当前登录状态${fields.canKickOut}`);
      return fields.canKickOut;
    },
    setKickOut: (can: boolean) => write('canKickOut', can, { head: '[CommonData]: 设置被踢状态变化' }),

    getUserList: () => fields.userList,
    setUserlist: (list: Settings[]) => write('userList', listOf(list), changed('userlist', 'json')),
    getMyData: () => fields.userList.find(({ studentUid }) => studentUid === fields.uid),

    getSwitchConfig: switches,
    getInitSwitchConfig: switches,
    setSwitchConfig: setSwitches,
    setInitSwitchConfig: setSwitches,

    addOverShadeListener(name: string, handler: (left: number) => void): void {
      if (!shades.some(shade => shade.name === name)) shades.push({ name, handler });
    },
    /** The last shade goes first. */
    overShadeEmiter(): void {
      shades.pop()?.handler(shades.length);
    },

    setMixRoomStepType: (type: number) => write('mixRoomStepType', type, changed('mixRoomStepType')),
    setLbpSignalPath: (path: unknown) =>
      write('lbpSignalPath', path, { head: '[CommonData]: 录播课地址被设置为' }),
    getVideoUrl: (_definition: unknown) => fields.videoUrl,
    setVideoUrl: (url: unknown) => write('videoUrl', url, { head: '[CommonData]: videoUrl的数据设置为' }),

    getScissorInfo(): unknown {
      const { scissorInfo } = fields;
      if (!scissorInfo) return {};
      if (typeof scissorInfo !== 'string') return scissorInfo;
      try {
        return JSON.parse(scissorInfo);
      } catch (error) {
        console.error('[CommonData]: getScissorInfo', error);
        return undefined;
      }
    },
    setScissorInfo(value: unknown): void {
      if (!value) return;
      console.log('[CommonData]: 视频裁剪分流数据:', value);
      fields.scissorInfo = value;
    },

    getStudentTplConfAll: () => fields.studentTplConf,
    getStudentTplConf: (key: string) => fields.studentTplConf[key],
    setStudentTplConf(template: StudentTemplate): void {
      fields.studentTplConf = Object(template);
      console.log('[CommonData]: studentTplConf', JSON.stringify(template));
      data.setInteractConfAll();
      data.setStyleConfAll();
      data.setTeachingType();
    },
    getInteractConfAll: () => fields.interactConfAll,
    setInteractConfAll(): void {
      const text = fields.studentTplConf.interactConf;
      console.log('[CommonData]:  互动-配置信息', text);
      fields.interactConfAll = tableFrom(text);
    },
    getInteractConf: (key: string) => interaction(fields.interactConfAll, key),
    getStyleConfAll: () => fields.styleConf,
    setStyleConfAll(): void {
      const text = fields.studentTplConf.styleConf;
      console.log('[CommonData]: 端-配置信息', text);
      fields.styleConf = tableFrom(text);
    },
    getStyleConfValue: (key: string) => fields.styleConf[key] || {},

    getStreamConf: () => fields.streamConf,
    setStreamConf(given: StreamConf): void {
      const conf: StreamConf = Object(given);
      plain.setAppId(conf.appId ?? '');
      plain.setToken(conf.token ?? '');
      plain.setStreamRoomId(conf.streamRoomId ?? '');
      const masked = JSON.stringify({ ...conf, token: MASK });
      console.log(`[CommonData]:base数据setStreamConf被设置为${masked}`);
      fields.streamConf = conf;
    },
    isSitRoom43: () => fields.roomRatioValue.isSitRoom43,
    isSitRoom169: () => fields.roomRatioValue.isSitRoom169,

    /** News of the class's state: only what is known already is brought up to date. */
    updateInitDataStatus({ livingScenes, status, userList }: StatusUpdate): void {
      if (livingScenes !== undefined && fields.initRoomData) fields.initRoomData.livingScenes = livingScenes;
      if (status !== undefined && fields.CURRENT_ROOM) fields.CURRENT_ROOM.lessonStatus = status;
      if (userList) fields.userList = fields.userList.map((user, index) => ({ ...user, ...userList[index] }));
    },

    getGeneralData: (key: string): unknown =>
      Object.hasOwn(fields, key) ? fields[key as keyof Fields] : undefined,
    setGeneralData<Value>(key: string, value: Value): Value {
      Object.defineProperty(fields, key, { value, writable: true, enumerable: true, configurable: true });
      return value;
    },
    getPreloadingData: () => ({ skinsDownloadType: '' }),
  };
  return data;
}

const MASK = '***';

function shown(value: unknown, as?: Line['as']): string {
  if (as === 'secret') return MASK;
  return as === 'json' ? JSON.stringify(value) : String(value);
}

/** A table of the service that doesn't parse counts as empty. */
function tableFrom(text: unknown): Settings {
  const table = parsed(text);
  if (!table) console.error('[CommonData]: 解析失败', text);
  return table ?? {};
}

function parsed(text: unknown): Settings | undefined {
  try {
    const value = typeof text === 'string' ? JSON.parse(text) : undefined;
    return value && typeof value === 'object' ? value : undefined;
  } catch {
    return undefined;
  }
}

export interface Interaction {
  name: string;
  valid: number;
  value: Settings;
}

/** An interaction that the service doesn't name is hidden, and its name says so. */
export function interaction(table: Settings | undefined, key: string): Interaction {
  const missing = { name: `字段不存在-${key}`, valid: SwitchStatus.HIDE, value: '{}' };
  const { name, valid, value } = (table?.[key] || missing) as typeof missing;
  return { name, valid, value: parsed(value) ?? {} };
}
