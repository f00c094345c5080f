/** A week of lessons around now, so that there is always one to enter. */
export interface Lesson {
  lessonId: string;
  courseId: string;
  subject: string;
  title: string;
  teacher: string;
  /** Milliseconds since the epoch. */
  start: number;
  end: number;
  /** `web` is the older kind, whose classroom is a web page by itself. */
  kind: 'live' | 'ai' | 'web';
  /** The theme of a lesson that doesn't have the usual look. */
  theme?: 'ocean';
  /** Address of the room. */
  enter: string;
}

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/**
 * [days from today, start as minutes of the day, subject, title, teacher, kind, theme]
 *
 * Add new lessons at the end of `today`, also those of other days: a lesson's id is its place in the two lists, and the
 * smoke test enters lesson 8106.
 */
const PLAN: [number, number, string, string, string, Lesson['kind'], Lesson['theme']?][] = [
  // Past lessons can be downloaded. All of them play the same film, a mathematics lesson with this teacher.
  [-2, 18 * 60 + 30, '数学', '认识周长', '林老师', 'live'],
  [-1, 19 * 60, '数学思维', '周长怎么算', '林老师', 'live'],
  [1, 18 * 60 + 30, '数学', '巧算加减法', '林老师', 'live'],
  [1, 20 * 60, '英语', 'My Weekend', '陈老师', 'ai'],
  [2, 19 * 60, '科学', '蒲公英的小伞', '何老师', 'live'],
  [3, 10 * 60, '语文', '我的小小观察日记', '周老师', 'ai'],
];

export function listWeekLessons(now: Date, origin: string): Lesson[] {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const minuteOfNow = Math.floor((now.getTime() - midnight) / MINUTE_MS);
  /** Rounded to five minutes, as in timetables. */
  const toPastMinute = (minutes: number) => Math.max(0, Math.floor((minuteOfNow - minutes) / 5) * 5);
  const today: typeof PLAN = [
    [0, toPastMinute(10), '数学', '图形的周长', '林老师', 'live'],
    [0, toPastMinute(5), '数学', '周长大挑战', '陈老师', 'ai'],
    [0, toPastMinute(5), '科学', '种子的旅行', '何老师', 'web'],
    [0, toPastMinute(0), '数学', '海洋馆里的图形', '林老师', 'live', 'ocean'],
  ];
  return [...PLAN, ...today]
    .map(([day, minute, subject, title, teacher, kind, theme], index) => {
      const start = midnight + day * DAY_MS + minute * MINUTE_MS;
      const ids = { lessonId: String(8100 + index), courseId: String(310 + (index % 4)) };
      const enter = roomAddressOf(origin, ids, kind);
      return { ...ids, subject, title, teacher, start, end: start + 45 * MINUTE_MS, kind, theme, enter };
    })
    .sort((a, b) => a.start - b.start);
}

function roomAddressOf(
  origin: string,
  ids: Pick<Lesson, 'lessonId' | 'courseId'>,
  kind: Lesson['kind'],
): string {
  const pageName = kind === 'web' ? 'older' : 'enter';
  const query = { ...ids, liveRoomId: liveRoomIdOf(ids.lessonId), ...(kind === 'ai' && { ai: '1' }) };
  return `${origin}/student/mix-room-live/${pageName}?${new URLSearchParams(query)}`;
}

/** A lesson's class has a number of its own. */
export const liveRoomIdOf = (lessonId: string) => `9${lessonId}`;
export const findLessonOfRoom = (liveRoomId: string | number) =>
  listWeekLessons(new Date(), '').find(({ lessonId }) => liveRoomIdOf(lessonId) === String(liveRoomId));
