/** Makes one flat record of what the client has stored of a lesson. Missing or invalid parts don't stop the page. */
import { parseJson } from '../../../src/vocabulary/parse-json';
import { type Interaction, interactionOf, type Settings } from '../../room/data/interaction';
import type { HostRecord } from '../host';
import { DefaultRoomLayout, type RoomLayout } from './default-layout';

const SPEED_SWITCH_OFF: Settings = { speed_switch: { show_switch: 0 } };
export const CoursewareRatio = { '16:9': '16:9', '4:3': '4:3' } as const;
/** Allows for recordings that are cropped to whole pixels. */
const RATIO_TOLERANCE = 0.01;

interface RoomRatio {
  isSitRoom43: boolean;
  isSitRoom169: boolean;
}
export interface LessonRecord {
  id?: unknown;
  uid?: unknown;
  lessonId?: unknown;
  courseId?: unknown;
  liveRoomId?: unknown;
  lessonName?: string;
  appId?: unknown;
  scissorInfo?: unknown;
  courseware?: { interactConf?: string; styleConf?: string };
  realPath?: string;
  path?: string;
  uiConfig?: RoomLayout;
  themeConfig?: { path: string };
  WinStuJorn2NewPlayer?: unknown;
  new_tuvo_player?: unknown;
  pc_video_render_d3d?: unknown;
  interactConfAll: Settings;
  styleConf: Settings;
  roomRatioValue: RoomRatio;
}
type StoredLesson = Omit<LessonRecord, 'interactConfAll' | 'styleConf' | 'roomRatioValue'>;

const DefaultLessonRecord: StoredLesson = {
  id: 0,
  uid: 0,
  lessonId: 0,
  courseId: 0,
  liveRoomId: 0,
  lessonName: '',
  appId: 0,
  scissorInfo: {},
  realPath: '',
  path: '',
  courseware: {},
  WinStuJorn2NewPlayer: false,
  new_tuvo_player: false,
  pc_video_render_d3d: 0,
  uiConfig: DefaultRoomLayout,
  themeConfig: { path: '' },
};

const log = (...values: unknown[]) => console.log('[FormatterExtInfo]', ...values);

export function lessonRecordOf(extInfo: HostRecord | undefined): LessonRecord {
  const lesson = storedLessonOf(extInfo);
  const settings = settingsOf(lesson.courseware);
  return { ...lesson, ...settings, roomRatioValue: ratioOf(settings.interactConfAll, lesson.scissorInfo) };
}

/**
 * The fields beside the lesson's data package (`mixRoomPlayBackData`) override those in it, even if they are undefined.
 * Only `id` comes from the package, if it has one.
 */
function storedLessonOf(record: HostRecord | undefined): StoredLesson {
  if (!record) {
    log('EV2Client.extInfo is null');
    return DefaultLessonRecord;
  }
  const description = (record.extInfo ?? {}) as StoredLesson & { mixRoomPlayBackData?: StoredLesson };
  if (!description.mixRoomPlayBackData) {
    log('EV2Client.extInfo.mixRoomPlayBackData is null');
    return DefaultLessonRecord;
  }
  const { uiConfig, themeConfig, uid, lessonId, courseId, liveRoomId, lessonName } = description;
  const { id, path, realPath, WinStuJorn2NewPlayer, new_tuvo_player, pc_video_render_d3d } = record;
  return {
    id,
    ...description.mixRoomPlayBackData,
    ...{ realPath, WinStuJorn2NewPlayer, new_tuvo_player, pc_video_render_d3d, path },
    ...{ uiConfig, themeConfig, uid, lessonId, courseId, liveRoomId, lessonName },
  } as StoredLesson;
}

function settingsOf(
  courseware: StoredLesson['courseware'],
): Pick<LessonRecord, 'interactConfAll' | 'styleConf'> {
  if (!courseware) {
    log('courseware is null');
    return { interactConfAll: {}, styleConf: SPEED_SWITCH_OFF };
  }
  try {
    const parseSettings = (text?: string): Settings => (text && JSON.parse(text)) || {};
    return {
      interactConfAll: parseSettings(courseware.interactConf),
      styleConf: parseSettings(courseware.styleConf),
    };
  } catch (error) {
    log('getMixRoomLiveConfig has error', error);
    return { interactConfAll: {}, styleConf: SPEED_SWITCH_OFF };
  }
}

/** One entry of the interactions that the service has set for the lesson. */
export function readAndLogInteraction(table: Settings, key: string): Interaction {
  const entry = interactionOf(table, key);
  log('getInteractConf 互动-指定互动-配置信息 name valid value', entry.name, entry.valid, entry.value);
  return entry;
}

function ratioOf(interactions: Settings, scissorInfo: unknown): RoomRatio {
  const { cwRatio } = readAndLogInteraction(interactions, 'courseware_ratio').value;
  const isSitRoom169 = cwRatio === CoursewareRatio['16:9'];
  const isSitRoom43 = cwRatio === CoursewareRatio['4:3'];
  log('getRoomRatioValue 课件比例', isSitRoom43, isSitRoom169);
  if (isSitRoom43 || isSitRoom169) return { isSitRoom43, isSitRoom169 };
  log('课件比例异常-进行兜底计算', cwRatio);
  return deriveRatio(scissorInfo);
}

/** Derives the ratio from the part of the recording that shows the courseware. */
function deriveRatio(scissorInfo: unknown): RoomRatio {
  const [, , width = 0, height = 0] = rectangleOf(scissorOf(scissorInfo).lecture_rect) ?? [];
  const ratio = width > 0 && height > 0 ? width / height : Number.NaN;
  const isNear = (expected: number) => Math.abs(ratio - expected) <= RATIO_TOLERANCE;
  log('Calculated room ratio:', ratio);
  return { isSitRoom43: isNear(4 / 3), isSitRoom169: isNear(16 / 9) };
}

/** Where the courseware and the teacher are in the recorded picture, as "x,y,width,height". */
export interface Scissor {
  lecture_rect?: string | null;
  teacher_rect?: string | null;
}

export function scissorOf(scissorInfo: unknown): Scissor {
  const isText = typeof scissorInfo === 'string' && scissorInfo;
  const logError = (error: unknown) => console.error('[FormatterExtInfo] scissorInfo', error);
  return Object(isText ? parseJson(scissorInfo, {}, logError) : scissorInfo);
}

/** Undefined unless it has four numbers. */
function rectangleOf(text: unknown): number[] | undefined {
  const numbers = String(text ?? '')
    .split(',')
    .filter(Boolean)
    .map(Number);
  if (numbers.length === 4 && numbers.every(Number.isFinite)) return numbers;
  log('Invalid dimensions in lecture_rect:', text);
  return undefined;
}
