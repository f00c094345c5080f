/** What differs between a question that is asked in class and the same question in the recording. */
import { beacon } from '../beacon';
import { type ClassApi, classPage } from '../class-page';
import { writeClientLog } from '../client-log';
import { getUrlParam } from '../page-query';
import type { PlayerType } from '../widgets/toast';
import type { LiveExerciseData } from './live-exercise';

export interface Occasion {
  /** A right answer earns coins, and a wrong one goes into the student's book of mistakes. */
  isGraded: boolean;
  /**
   * Pixels from the page's lower edge, which has the controls: to the card, to the lowest place where the student can
   * leave it, and to the pill of a minimised card.
   */
  bottomOffsetPx: { card: number; lowestCard: number; pill: number };
  playerType: PlayerType;
  onShown?(exercise: LiveExerciseData): void;
  /** An answer that isn't accepted can be given again. */
  submit(exercise: LiveExerciseData, answer: string, onAccepted: () => void): void;
}

export function reportCardEvent(name: string, { tid = '' }: LiveExerciseData): void {
  beacon({ name, uid: localStorage.getItem('qel_uid'), lesson_id: getUrlParam('lessonId'), tid });
}

export const recordedOccasion: Occasion = {
  isGraded: false,
  bottomOffsetPx: { card: 100, lowestCard: 60, pill: 90 },
  playerType: 2,
  submit(exercise, _answer, onAccepted) {
    reportCardEvent('KELT_HUIFANG_SUBMIT_BUTTON_CLICKED', exercise);
    onAccepted();
  },
};

export const createLiveOccasion = (api?: ClassApi): Occasion => ({
  isGraded: true,
  bottomOffsetPx: { card: 40, lowestCard: 0, pill: 20 },
  playerType: 1,
  onShown({ exerciseId = '' }) {
    const { courseId, lessonId, classId, myUid: uid, clientID, timeOffset = 0 } = classPage;
    const pageFields = { courseId, lessonId, classId, uid, vcname: getUrlParam('versionName') };
    const browserField = clientID ? { browser: 'stuwin' } : {};
    beacon({ type: 'kelt-live-exercise-show', ...pageFields, exerciseId, ...browserField });
    const ctime = Date.now() + timeOffset;
    writeClientLog({
      pid: 'ravik',
      event: 'questioncard',
      data: { lessonid: lessonId, exerciseid: exerciseId, ctime },
    });
  },
  submit({ exerciseId = '', examId }, answer, onAccepted) {
    const { courseId, lessonId, classId } = classPage;
    const exerciseList = [{ exerciseId: String(exerciseId), result: [...answer].join(',') }];
    api?.({
      url: 'submitExercise',
      type: 'post',
      data: { courseId, lessonId, classId, purpose: 1, examId, exerciseList },
      success: reply => !reply?.errNo && onAccepted(),
    });
  },
});
