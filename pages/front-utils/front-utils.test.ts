import { afterEach, expect, test, vi } from 'vitest';
import { formatDate } from '../kit/format-date';
import { Animation } from './animation';
import { rootSize } from './auto-rem';
import { Calendar } from './calendar';
import { formatDuration, getTimeIntervalCount } from './dates';
import { formOf } from './http';
import { qelImgSrc } from './picture-address';
import { queryToJson } from './query';

afterEach(() => void vi.useRealTimers());

const AFTERNOON = new Date(2024, 2, 5, 15, 8, 9);
const PICTURES = { main: 'm/', test: 't/', numbered: (number: string) => `n${number}/`, questions: 'q/' };

test.each<[unknown, unknown]>([
  [formatDate(AFTERNOON, 'yyyyMMddhhmmss'), '20240305150809'],
  [formatDate(AFTERNOON, 'yyyy-M-d h:m'), '2024-3-5 15:8'],
  [formatDate(AFTERNOON.getTime(), 'yy/MM MM'), '24/03 MM'],
  [formatDuration(3725), '1小时2分钟5秒'],
  [formatDuration('3725', { formatType: 'short' }), '1′2′5″'],
  [formatDuration(3600) + formatDuration(0), '1小时'],
  [getTimeIntervalCount(0, '1999', 's'), 1],
  [queryToJson('https://x/?x=1&x=2&y& z =%E4%BD%A0&bad=%E4'), { x: ['1', '2'], z: '你', bad: '%E4' }],
  [String(formOf({ a: { b: [1, 2] }, c: null })), 'a%5Bb%5D%5B0%5D=1&a%5Bb%5D%5B1%5D=2&c='],
  [qelImgSrc('qel12_a', PICTURES), 'n12/qel12_a.jpg'],
  [qelImgSrc('qel_a.png', PICTURES, 'p/'), 'm/qel_a.png'],
  [qelImgSrc('https://x/a.PNG', PICTURES), 'https://x/a.PNG'],
  [qelImgSrc('a', PICTURES, '', true), 'q/qasite/pic/item/a.jpg'],
  [Math.round(rootSize(1280, 720)), 178],
])('a helper function returns %j', (answer, expected) => expect(answer).toEqual(expected));

test('a calendar goes from 31 January to February, and names the animal of the year and the constellation', () => {
  const calendar = new Calendar({ startDate: new Date(2024, 0, 31), firstColumnIsWeekend: false });
  expect(calendar.toNextMonth()).toMatchObject({
    currentMonth: 2,
    lastMonth: [29, 30, 31],
    thisMonth: expect.toSatisfy((days: number[]) => days.length === 29),
    nextMonth: [1, 2, 3, 4, 5, 6, 7, 8, 9, 10],
    ...{ animal: '龙', season: '寒', constellation: '水瓶', cweek: '星期四', nweek: 4 },
  });
  expect(calendar.setCurrentDate(new Date(2023, 11, 31))).toMatchObject({ constellation: '魔羯', nweek: 7 });
});

test('a stopped animation resumes where it stopped, and calls its complete callback once', () => {
  vi.useFakeTimers();
  const steps: number[] = [];
  const complete = vi.fn();
  const animation = new Animation({ duration: 100, easing: 'linear', step: p => steps.push(p), complete });
  vi.advanceTimersByTime(50);
  const half = animation.stop();
  vi.advanceTimersByTime(1000);
  animation.resume();
  vi.advanceTimersByTime(30);
  expect(steps.at(-1)).toBeGreaterThan(half);
  expect(complete).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  expect([steps[0], steps.at(-1)]).toEqual([0, 1]);
  expect(complete).toHaveBeenCalledOnce();
});
