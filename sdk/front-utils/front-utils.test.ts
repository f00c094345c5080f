import { resolveObjectURL } from 'node:buffer';
import { afterEach, expect, test, vi } from 'vitest';
import { Animation } from './animation';
import { calculateRootSize } from './auto-rem';
import { Calendar } from './calendar';
import { formatDuration, getTimeIntervalCount } from './dates';
import { formatDate } from './format-date';
import { createHttp, formOf, type HttpOptions } from './http';
import { qelImgSrc } from './picture-address';
import { Preload } from './preload';
import { queryToJson } from './query';
import { createTap } from './tap';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const AFTERNOON = new Date(2024, 2, 5, 15, 8, 9);
const IMAGE_HOST = 'https://img.velmora.example/';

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
  [String(formOf({ day: new Date(0) })), 'day=1970-01-01T00%3A00%3A00.000Z'],
  [qelImgSrc('qel12_a'), 'https://img12.velmora.example/qel12_a.jpg'],
  [qelImgSrc('qel_a.png', 'p/'), `${IMAGE_HOST}qel_a.png`],
  [qelImgSrc('https://x/a.PNG'), 'https://x/a.PNG'],
  [qelImgSrc(null), ''],
  [qelImgSrc('a', '', true), `${IMAGE_HOST}qasite/pic/item/a.jpg`],
  [Math.round(calculateRootSize(1280, 720)), 178],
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
  const halfway = animation.stop();
  vi.advanceTimersByTime(1000);
  animation.resume();
  vi.advanceTimersByTime(30);
  expect(steps.at(-1)).toBeGreaterThan(halfway);
  expect(complete).not.toHaveBeenCalled();
  vi.advanceTimersByTime(200);
  expect([steps[0], steps.at(-1)]).toEqual([0, 1]);
  expect(complete).toHaveBeenCalledOnce();
});

test('refused requests ask the student once to sign in again, and a failed one can show the error page', async () => {
  vi.stubGlobal('location', { href: 'https://x/?__tips__=1', hash: '' });
  const requests: URL[] = [];
  vi.stubGlobal('fetch', async (url: string) => {
    requests.push(new URL(url));
    return new Response(url.includes('/gone') ? 'gone' : '{"errNo":3}', {
      status: url.includes('/gone') ? 404 : 200,
    });
  });
  const reLoginDialog = vi.fn();
  const showPrompt = vi.fn();
  const $http = createHttp({ reLoginDialog, prompt: { showPrompt } });
  const reLoginCallback = vi.fn();
  const sendGet = (path: string, options?: HttpOptions) =>
    $http({ method: 'get', url: `https://x/${path}` }, { id: 7 }, options);

  expect(await Promise.all([sendGet('first', { reLoginCallback }), sendGet('second')])).toEqual([
    { errNo: 3 },
    { errNo: 3 },
  ]);
  expect(Object.fromEntries(requests[0]!.searchParams)).toMatchObject({ id: '7', __tips__: '1' });
  expect(reLoginDialog).toHaveBeenCalledOnce();
  reLoginDialog.mock.calls[0]![1]({ res: 1 });
  expect(reLoginCallback).toHaveBeenCalledOnce();
  await sendGet('third');
  reLoginDialog.mock.calls[1]![1]();
  await sendGet('fourth');
  expect(reLoginDialog, 'after an empty answer').toHaveBeenCalledTimes(3);
  await expect(sendGet('gone', { strongPrompt: true })).rejects.toMatchObject({
    errNo: 1,
    errstr: '请求错误,未找到该资源',
  });
  expect(showPrompt).toHaveBeenCalledOnce();
});

const TOUCH = ['touchstart', 'touchend', 'click'];
test.each<[string, string[], number, { moved?: number; lasted?: number; isElsewhere?: true }?]>([
  ['a click of the mouse', ['click'], 1],
  ['a tap', TOUCH, 1],
  ['a swipe', TOUCH, 0, { moved: 20 }],
  ['a long press', TOUCH, 0, { lasted: 300 }],
  ['a touch that has closed something above', ['click'], 0, { isElsewhere: true }],
])('on %s, `v-tap` runs its latest value as often as it should', (_, events, runCount, gesture = {}) => {
  const { moved = 0, lasted = 0, isElsewhere } = gesture;
  vi.useFakeTimers();
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  const button = new EventTarget();
  const open = vi.fn();
  const { mounted, updated } = createTap() as Record<'mounted' | 'updated', (...bound: unknown[]) => void>;
  mounted(button, { value: [open, 1], modifiers: {} });
  updated(button, { value: [open, 2] });

  if (isElsewhere) page.dispatchEvent(new Event('touchend'));
  for (const type of events) {
    if (type === 'touchend') vi.advanceTimersByTime(lasted);
    const touch = { clientX: type === 'touchend' ? moved : 0, clientY: 0 };
    const event = Object.assign(new Event(type), { changedTouches: [touch] });
    for (const target of [page, button]) target.dispatchEvent(event);
  }
  expect(open.mock.calls).toEqual(Array(runCount).fill([2]));
});

test('a sound can be read while it plays, and a list without pictures and sounds is complete', async () => {
  vi.stubGlobal('fetch', async () => new Response('sound'));
  vi.stubGlobal('Audio', EventTarget);
  const load = (file: string) =>
    new Promise<{ result: HTMLAudioElement }[]>(resolve => {
      const preload = new Preload();
      preload.loadFileList([file]);
      preload.on('FILE_COMPLETE', resolve);
    });
  const [sound] = await load('https://x/long.mp3');
  sound!.result.dispatchEvent(new Event('loadeddata'));
  expect(await resolveObjectURL(sound!.result.src)?.text()).toBe('sound');
  expect(await load('https://x/text.json')).toEqual([]);
});

test('a fault in a listener keeps no list from being complete, and the next list can begin then', async () => {
  vi.stubGlobal('fetch', async () => new Response('sound'));
  vi.stubGlobal('Audio', EventTarget);
  const faults: unknown[] = [];
  const noteFault = (fault: unknown) => void faults.push(fault);
  process.on('unhandledRejection', noteFault);
  const preload = new Preload();
  const onError = vi.fn();
  preload.on('FILE_ERROR', onError);
  preload.on('FILE_LOADED', () => {
    throw 'a fault of the page';
  });
  preload.loadFile('https://x/1.mp3');
  await new Promise<void>(resolve =>
    preload.on('FILE_COMPLETE', () => {
      preload.loadFile('https://x/2.mp3');
      preload.on('FILE_COMPLETE', () => resolve());
    }),
  );
  await vi.waitFor(() => expect(faults).toEqual(['a fault of the page']));
  process.off('unhandledRejection', noteFault);
  expect(onError).not.toHaveBeenCalled();
});
