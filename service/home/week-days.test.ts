import { expect, test } from 'vitest';
import { listWeekLessons } from '../week';
import { listDaysAround, stateOf } from './week-days';

test('on every day of a year there is a lesson to enter, and the next three days are shown', () => {
  for (let day = 0; day < 365; day++) {
    const now = new Date(2026, 0, 1 + day, (day * 7) % 24, 3).getTime();
    const lessons = listWeekLessons(new Date(now), 'http://service');
    const days = listDaysAround(now, lessons);
    const todayIndex = days.findIndex(({ isToday }) => isToday);
    expect([days.length, new Set(days.map(({ name }) => name)).size]).toEqual([7, 7]);
    expect(todayIndex).toBeLessThanOrEqual(3);
    expect(days[todayIndex]!.lessons.some(lesson => stateOf(lesson, now) === 'open')).toBe(true);
  }
});

test('the week starts on Monday, and on Sunday the next three days are shown, too', () => {
  const listDayNames = (day: number) =>
    listDaysAround(new Date(2026, 5, day, 12).getTime(), []).map(({ name }) => name);
  expect(listDayNames(1)).toEqual(['周一', '周二', '周三', '周四', '周五', '周六', '周日']);
  expect(listDayNames(7)).toEqual(['周四', '周五', '周六', '周日', '下周一', '下周二', '下周三']);
});
