/** Events between the modules of the older pages. */
import { Events } from '../../src/vocabulary/emitter';
import type { ExamProps } from './exam/paper';
import type { PlaybackExercise } from './lesson/exercises';
import type { MarkSource } from './marks/video-marks';

export interface PlaybackEvents {
  /** The second that is played, about once a second. */
  update_chat_record: [second: number];
  /** The pointer is over an exercise's mark: the second at which it begins. */
  send_exam_info: [second: number];
  get_exam_list: [PlaybackExercise[]];
  liveExerciseHide: [];
  'click-eye-protect': [{ iconDom: HTMLElement }];
  /** Marks this moment. What takes its picture, and of which element. */
  showSign: [MarkSource, selector: string];
  /** The list of marks opens or closes. */
  getVideoSignList: [isOpen: boolean];
  /** The player has written the picture that it was asked for. */
  picture_saved: [];
  /** Looks for a newer client, and fetches it at once if that is wished. */
  checkUpdate: [isInstalledNow: boolean];
  /** There is none, or the student doesn't want it now. */
  'check-update-end': [];
  /** In class: the column with the chat was folded or unfolded. */
  fold_chat: [];
  /** In class: what the student is to see of the exam. */
  classExamShow: [ExamProps];
  /** In class: the teacher collects the papers. */
  classExamSubmit: [];
}

export const GLOBAL_BUS = new Events<PlaybackEvents>();
