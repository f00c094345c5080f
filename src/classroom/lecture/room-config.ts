import type { ContainerPackage, LectureRoomConfig, PackageFolder } from '../../vocabulary';

/** What the room page hands over when its class begins; it may carry more than is named here. */
export interface LectureOptions {
  lessonId?: number | string;
  liveRoomId?: number | string;
  /** The course's switches, each with a numeric type. */
  courseConfig?: Record<string, { type?: number } | undefined>;
  d3dType?: number;
  [more: string]: unknown;
}

/** The folders of a lesson's packages. They override the page's options, because a page must not choose folders. */
export interface LessonSources {
  sourceConfig?: Record<string, PackageFolder>;
  containerConfig: ContainerPackage[];
}

export function createMixRoomConfig(options: LectureOptions, sources: LessonSources): LectureRoomConfig {
  const { courseConfig } = options;
  if (!courseConfig) throw new Error('courseConfig is missing');
  const typeOf = (name: string) => courseConfig[name]?.type;
  const isReplay = typeOf('container_conf') === 0;
  const flags = {
    enableSocketChannel6: typeOf('signo_lcs_channel') === 1,
    enableLocalSignalPlayer: typeOf('signo_local_source') === 1,
    isLBP: typeOf('has_lesson_status') === 0 && !isReplay,
    isLIVE: typeOf('teacher_streamconf') === 0 && !isReplay,
    isREPLAY: isReplay,
    isPlayBack: isReplay ? 1 : 0,
    isAI: false,
  };
  return { ...flags, ...options, ...sources };
}

export function createAiRoomConfig(options: LectureOptions, sources: LessonSources): LectureRoomConfig {
  const flags = {
    enableSocketChannel6: true,
    enableLocalSignalPlayer: true,
    isLBP: 0,
    isLIVE: 0,
    isREPLAY: 0,
    isPlayBack: 0,
    isAI: true,
  };
  return { ...flags, ...options, ...sources };
}
