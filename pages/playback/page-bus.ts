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
  /** Marks this moment. The source takes the picture of the element. */
  showSign: [MarkSource, selector: string];
  /** The list of marks opens or closes. */
  getVideoSignList: [isOpen: boolean];
  /** The player has written the picture that it was asked for. */
  picture_saved: [];
  /** Checks for a newer client. With `shouldDownloadAtOnce` the download starts before the student agrees. */
  checkUpdate: [shouldDownloadAtOnce: boolean];
  /** There is no newer client, or the student has closed the prompt for it. */
  'check-update-end': [];
  /** A lesson has been downloaded completely. */
  'file:download:end': [];
  /** In class: the column with the chat was folded or unfolded. */
  fold_chat: [];
  /** In class: what the student is to see of the exam. */
  classExamShow: [ExamProps];
  /** In class: the teacher collects the papers. */
  classExamSubmit: [];
}

export const GLOBAL_BUS = new Events<PlaybackEvents>();
