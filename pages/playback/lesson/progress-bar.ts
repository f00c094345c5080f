/** The lesson's progress bar: which second a position on it means, and where it has marks. */
import { twoDigits } from '../../kit/two-digits';
import type { PlaybackExercise } from './exercises';

const HALF_KNOB_PX = 5;
/** What lies behind the last second that can be chosen. */
export const END_MARGIN_PX = 10;

/** The second `position` pixels from the bar's beginning; undefined past its end. */
export function secondAt(position: number, width: number, length: number): number | undefined {
  const offset = Math.max(0, position - HALF_KNOB_PX);
  return offset <= width - END_MARGIN_PX ? Math.ceil((offset * length) / width) : undefined;
}

const SECONDS_BETWEEN_MARKS = 120;

/** Questions that follow each other closely share a mark. */
export function marksOf(exercises: readonly PlaybackExercise[]): PlaybackExercise[] {
  const marks: PlaybackExercise[] = [];
  for (const exercise of exercises) {
    const lastMark = marks.at(-1);
    if (!lastMark || exercise.startTime - lastMark.startTime > SECONDS_BETWEEN_MARKS) marks.push(exercise);
  }
  return marks;
}

/** "75:00": minutes and seconds, also from an hour on. */
export const formatTime = (seconds: number): string =>
  `${twoDigits(seconds / 60)}:${twoDigits(seconds % 60)}`;
