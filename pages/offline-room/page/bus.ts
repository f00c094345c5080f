/** What the parts of this page tell each other. */
import { Emitter } from '../../kit/emitter';
import type { LectureLoadState } from '../areas/load-state';

export interface RoomBusEvents {
  /** null: the lesson plays, and nothing lies over it. */
  CHANGE_PLAY_STATUS: LectureLoadState | null;
  SHOW_COURSE_PROGRESS: boolean;
  KEJIAN_REFRESH: undefined;
  TEACHER_VIDEO_REFRESH: undefined;
  INIT_PLAYER: undefined;
}

export class PageBus extends Emitter<RoomBusEvents> {}
