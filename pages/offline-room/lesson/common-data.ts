/** What every component reads of the lesson. It doesn't change while the page lives. */
import type { HostRecord } from '../host';
import { lessonRecordOf, readAndLogInteraction, scissorOf } from './lesson-record';

export function createCommonData(extInfo: HostRecord | undefined) {
  const lesson = lessonRecordOf(extInfo);
  console.log('[CommonData] extInfo', lesson);
  return {
    getId: () => lesson.id,
    /** The id under which the client keeps the lesson; its data package may carry another. */
    getRecordId: () => extInfo?.id ?? lesson.id,
    getUid: () => lesson.uid,
    getLessonId: () => lesson.lessonId,
    getCourseId: () => lesson.courseId,
    getLiveRoomId: () => Number(lesson.liveRoomId),
    getLessonName: () => lesson.lessonName ?? '',
    getVideoUrl: () => lesson.realPath,
    getPath: () => lesson.path,
    getAppId: () => lesson.appId,
    getScissorInfo: () => scissorOf(lesson.scissorInfo),
    getUiConfig: () => lesson.uiConfig,
    getThemeConfig: () => lesson.themeConfig,
    isSitRoom43: () => lesson.roomRatioValue.isSitRoom43,
    isSitRoom169: () => lesson.roomRatioValue.isSitRoom169,
    getStyleConfValue(key: string): Record<string, unknown> {
      console.log('[CommonDta] 端-指定信息-所有配置信息', lesson.styleConf);
      return (lesson.styleConf[key] || {}) as Record<string, unknown>;
    },
    getInteractConf: (key: string) => readAndLogInteraction(lesson.interactConfAll, key),
    WinStuJorn2NewPlayer: lesson.WinStuJorn2NewPlayer,
    new_tuvo_player: lesson.new_tuvo_player,
    pc_video_render_d3d: lesson.pc_video_render_d3d,
  };
}
