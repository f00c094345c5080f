import { expect, test } from 'vitest';
import { weekOf } from '../week';
import { daysOfWeek, stateOf } from './week-days';

test('every day of a year has a week from Monday to Sunday with today and a lesson to enter', () => {
  for (let day = 0; day < 365; day++) {
    const now = new Date(2026, 0, 1 + day, (day * 7) % 24, 3).getTime();
    const lessons = weekOf(new Date(now), 'http://service');
    const days = daysOfWeek(now, lessons);
    expect(new Date(days[0]!.at).getDay()).toBe(1);
    const today = days.filter(({ isToday }) => isToday);
    expect(today).toHaveLength(1);
    expect(today[0]!.lessons.some(lesson => stateOf(lesson, now) === 'open')).toBe(true);
  }
});
