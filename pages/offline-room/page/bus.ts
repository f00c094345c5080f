/** Events between the parts of this page. */
import { Events } from '../../../src/vocabulary/emitter';
import type { LectureLoadState } from '../areas/load-state';

export interface RoomBusEvents {
  /** null: the lesson plays, and nothing lies over it. */
  CHANGE_PLAY_STATUS: [LectureLoadState | null];
  SHOW_COURSE_PROGRESS: [isShown: boolean];
  KEJIAN_REFRESH: [];
  TEACHER_VIDEO_REFRESH: [];
  INIT_PLAYER: [];
}

export class PageBus extends Events<RoomBusEvents> {}
