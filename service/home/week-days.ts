import type { Lesson } from '../week';

const DAY = 24 * 60 * 60_000;

export interface WeekDay {
  /** Midnight. */
  at: number;
  name: string;
  date: string;
  isToday: boolean;
  lessons: Lesson[];
}

export type LessonState = 'over' | 'open' | 'soon' | 'later';

/** The seven days from Monday on that hold `now`. Lessons outside them belong to no day. */
export function daysOfWeek(now: number, lessons: readonly Lesson[]): WeekDay[] {
  const today = new Date(now).setHours(0, 0, 0, 0);
  const sinceMonday = (new Date(today).getDay() + 6) % 7;
  return Array.from({ length: 7 }, (_, index) => {
    const at = new Date(today).setDate(new Date(today).getDate() - sinceMonday + index);
    const date = new Date(at);
    return {
      at,
      name: `周${'一二三四五六日'[index]}`,
      date: `${date.getMonth() + 1}月${date.getDate()}日`,
      isToday: at === today,
      lessons: lessons.filter(lesson => new Date(lesson.start).setHours(0, 0, 0, 0) === at),
    };
  });
}

/** A room opens ten minutes before its lesson. */
export function stateOf(lesson: Lesson, now: number): LessonState {
  if (now > lesson.end) return 'over';
  if (now >= lesson.start - 10 * 60_000) return 'open';
  return lesson.start - now < DAY / 8 ? 'soon' : 'later';
}

export const clock = (at: number) => new Date(at).toTimeString().slice(0, 5);
