import type { Lesson } from '../week';

const HOUR_MS = 60 * 60_000;

export interface WeekDay {
  midnight: number;
  name: string;
  date: string;
  isToday: boolean;
  lessons: Lesson[];
}

export type LessonState = 'over' | 'open' | 'soon' | 'later';

export const midnightOf = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

/** How many of the seven days may lie before today. Few enough that on Sunday the next Monday is in sight. */
const MAX_PAST_DAYS = 3;

/**
 * Seven days with their lessons. Until Thursday these are the days of the current week; from Friday on the range moves
 * along with today. Lessons on other days are left out.
 */
export function listDaysAround(now: number, lessons: readonly Lesson[]): WeekDay[] {
  const todayMidnight = midnightOf(now);
  const daysSinceMonday = (new Date(todayMidnight).getDay() + 6) % 7;
  const pastDayCount = Math.min(daysSinceMonday, MAX_PAST_DAYS);
  return Array.from({ length: 7 }, (_, index) => {
    const midnight = new Date(todayMidnight).setDate(
      new Date(todayMidnight).getDate() - pastDayCount + index,
    );
    const date = new Date(midnight);
    const isNextWeek = index - pastDayCount + daysSinceMonday >= 7;
    return {
      midnight,
      name: `${isNextWeek ? '下' : ''}周${'日一二三四五六'[date.getDay()]}`,
      date: `${date.getMonth() + 1}月${date.getDate()}日`,
      isToday: midnight === todayMidnight,
      lessons: lessons.filter(lesson => midnightOf(lesson.start) === midnight),
    };
  });
}

/** A room opens ten minutes before its lesson. */
export function stateOf(lesson: Lesson, now: number): LessonState {
  if (now > lesson.end) return 'over';
  if (now >= lesson.start - 10 * 60_000) return 'open';
  return lesson.start - now < HOUR_MS ? 'soon' : 'later';
}

export const formatTime = (time: number) => new Date(time).toTimeString().slice(0, 5);
