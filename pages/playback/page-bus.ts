/** What the modules of the older pages tell each other. */
import { Emitter } from '../kit/emitter';
import type { PlaybackExercise } from './lesson/exercises';

export interface PlaybackEvents {
  /** The second that is played, about once a second. */
  update_chat_record: number;
  /** The pointer is over an exercise's mark: the second at which it begins. */
  send_exam_info: number;
  get_exam_list: PlaybackExercise[];
  liveExerciseHide: undefined;
  'click-eye-protect': { iconDom: HTMLElement };
  /** In class: the column with the chat was folded or unfolded. */
  fold_chat: undefined;
}

export const GLOBAL_BUS = new Emitter<PlaybackEvents>();
