/** The questions that the teacher asked in a lesson, as its recording brings them back. */

export interface PlaybackExercise {
  /** The letters, in the order in which they are shown. */
  options: string[];
  courseCredit: number;
  /** The right letters, one behind the other. */
  answer: string;
  /** Seconds of the recording; at the last one it is over. */
  startTime: number;
  endTime: number;
  /** Its mark on the progress bar is red. */
  red: boolean;
  /** 0: one letter is right. */
  type: number;
}

/** An exercise as the service sends it. */
export interface ServiceExercise
  extends Pick<PlaybackExercise, 'courseCredit' | 'startTime' | 'endTime' | 'type'> {
  /** Letters with commas between them. */
  options: string;
  answer: string;
  errorRed?: unknown;
}

/** Leaves out exercises that could never be shown. The service may write numbers as text. */
export const exercisesOf = (list: readonly ServiceExercise[]): PlaybackExercise[] =>
  list
    .map(({ options, answer, courseCredit, startTime, endTime, errorRed, type }) => ({
      options: String(options).split(','),
      answer: String(answer).replaceAll(',', ''),
      ...{ courseCredit, startTime: Number(startTime), endTime: Number(endTime), type },
      red: Number(errorRed) > 0,
    }))
    .filter(({ startTime, endTime }) => endTime > startTime && startTime >= 0);

/** The index of the first exercise that runs at this second; -1 for none. */
export const findExerciseIndex = (list: readonly PlaybackExercise[], second: number): number =>
  list.findIndex(({ startTime, endTime }) => startTime <= second && second < endTime);
