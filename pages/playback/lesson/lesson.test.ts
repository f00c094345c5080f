import { beforeEach, expect, test, vi } from 'vitest';

await vi.hoisted(async () => {
  const { stubPage } = await import('../../../test/support/page-globals');
  stubPage();
});
const { ChatReplay } = await import('./chat-replay');
const { findExerciseIndex, exercisesOf } = await import('./exercises');
const { toggleLetter, formatElapsedTime, isRight, movePlace, snapPlace } = await import('./live-exercise');
const { formatTime, marksOf, secondAt } = await import('./progress-bar');
const { VodPlayerPage } = await import('./vod-player-page');
const { qel_image_src } = await import('../image-address');

const PROGRESS_KEY = 'vod_player_record_list';
const readStoredList = (key: string) => JSON.parse(localStorage.getItem(key) ?? '{}');
const LENGTH = 2700;
const ROOMS = [
  { liveRoomId: 1, liveStage: 1, path: '/main.m3u8' },
  { liveRoomId: 3, liveStage: 3, path: '/after.m3u8' },
  { liveRoomId: 2, liveStage: 2, path: '/before.m3u8' },
];

beforeEach(() => {
  for (const key of [PROGRESS_KEY, 'last_live_room_id_list', 'VOLUM_SIZE']) localStorage.removeItem(key);
});

function openLesson({ record = { files: ROOMS } as object, address = {} } = {}) {
  const calls: unknown[][] = [];
  let events: Record<string, (...values: unknown[]) => void> = {};
  const recordCall =
    (name: string) =>
    (...values: unknown[]) =>
      void calls.push([name, ...values]);
  const player = {
    createPlayer: (options: { events: typeof events }) => {
      events = options.events;
    },
    reStart: ({ url, pos }: { url: string; pos: number }) => calls.push(['start', url, pos]),
    ...Object.fromEntries(
      ['play', 'pause', 'seek', 'setVolum', 'setPlaySpeed'].map(name => [name, recordCall(name)]),
    ),
  };
  const page = new VodPlayerPage({
    player: player as never,
    bus: { emit: () => true },
    address: { lessonId: '7', lessonVideo: '/a.m3u8', liveRoomId: null, signtime: null, ...address },
    record,
    onPictureSaved: () => {},
    onSkipped: () => {},
  });
  page.init({});
  const listStarts = () => calls.filter(([name]) => name === 'start').map(([, ...place]) => place);
  const play = (...seconds: number[]) => {
    events.playStart!();
    events.getMaxDulation!(LENGTH);
    for (const second of seconds) events.timeUpdate!(second);
  };
  return { page, calls, events, listStarts, play };
}

test("a lesson plays the lecturer's recording, then the tutor's, and then ends; the next time it begins anew", () => {
  const { page, events, listStarts, play } = openLesson();
  expect(page.state.playbackInfo.map(({ liveRoomId }) => liveRoomId)).toEqual([2, 1, 3]);
  play(2000);
  events.playStop!();
  expect(listStarts()).toHaveLength(1);
  play(LENGTH - 3);
  events.playStop!();
  expect(listStarts()).toEqual([
    ['/main.m3u8', 0],
    ['/after.m3u8', 0],
  ]);
  play(LENGTH);
  events.playStop!();
  expect(page.state).toMatchObject({ isShowStopToast: true, isPlayerStop: true, isPlay: false });
  expect(readStoredList(PROGRESS_KEY)).toEqual({});
  expect(openLesson().listStarts()).toEqual([['/main.m3u8', 0]]);
  page.playVideo();
  expect(listStarts().at(-1)).toEqual(['/after.m3u8', 0]);
  play(LENGTH);
  events.playStop!();
  // From the end, the arrow keys lead back into the same recording.
  page.keyboardSeek(-900);
  play(LENGTH - 900);
  expect(openLesson().listStarts()).toEqual([['/after.m3u8', LENGTH - 900]]);
});

test.each<[string, object, object, unknown[]]>([
  ['the room that its address names', { address: { liveRoomId: '2' } }, { '7last': 3 }, ['/before.m3u8', 0]],
  ['the room that was played last', {}, { '7last': 3 }, ['/after.m3u8', 40]],
  ['the main room if the last one no longer exists', {}, { '7last': 9 }, ['/main.m3u8', 0]],
  ['the room that was stored first', { record: { files: ROOMS.slice(1) } }, {}, ['/after.m3u8', 40]],
  [
    'the downloaded file instead of an online one',
    { record: { path: '/one.m3u8', files: [{ liveRoomId: 3, path: 'https://a/3.m3u8' }] } },
    {},
    ['/one.m3u8', 15],
  ],
  ['its only recording', { record: { path: '/one.m3u8' } }, { '7last': 3 }, ['/one.m3u8', 15]],
  ['the second that its address names', { address: { signtime: '20' } }, { '7last': 3 }, ['/after.m3u8', 20]],
])('a lesson starts with %s', (_what, options, lastRoomIds, start) => {
  localStorage.setItem('last_live_room_id_list', JSON.stringify(lastRoomIds));
  const played = { 71: 14, 73: 40, 70: 15 };
  const records = Object.entries(played).map(([id, second]) => [id, { played: second, totalTime: LENGTH }]);
  localStorage.setItem(PROGRESS_KEY, JSON.stringify(Object.fromEntries(records)));
  expect(openLesson(options).listStarts()).toEqual([start]);
});

test('the position is stored from second 15 on, and a full list drops its oldest lesson', () => {
  const otherRecords = Array.from({ length: 21 }, (_, index) => [
    `x${index}`,
    { played: 50, totalTime: LENGTH },
  ]);
  localStorage.setItem(
    PROGRESS_KEY,
    JSON.stringify(Object.fromEntries([['71', { played: 30 }], ...otherRecords])),
  );
  const { listStarts, play } = openLesson();
  expect(listStarts()).toEqual([['/main.m3u8', 30]]);
  play(14);
  expect(readStoredList(PROGRESS_KEY)['71']).toEqual({ played: 30 });
  play(15);
  expect(readStoredList(PROGRESS_KEY)['71']).toEqual({ played: 15, totalTime: LENGTH });
  expect(Object.keys(readStoredList(PROGRESS_KEY))).not.toContain('x0');
});

test("a lesson starts at the student's own place, not at that of another student at the same computer", () => {
  const startFor = (uid: number | string) => {
    const lesson = openLesson({ record: { path: '/one.m3u8', uid } });
    lesson.play(30);
    return lesson.listStarts()[0]![1];
  };
  expect([21, '21', 22].map(startFor)).toEqual([0, 30, 0]);
});

test('until its length is known, a recording begins where it should, whatever the student presses', () => {
  const { page, events, listStarts } = openLesson();
  page.goTo(2500);
  page.keyboardSeek(10);
  page.reloadVideo();
  events.networkError!();
  page.goTo(2500);
  expect(listStarts()).toEqual(Array(3).fill(['/main.m3u8', 0]));
});

test('a refresh goes on at the same second, and the next lesson is as loud as this one', () => {
  const { page, listStarts, play } = openLesson();
  play(100);
  page.setVolume(35);
  page.reloadVideo();
  expect(listStarts().at(-1)).toEqual(['/main.m3u8', 100]);
  expect(openLesson().calls).toContainEqual(['setVolum', 35]);
});

test('seeks by arrow keys add up, and stay within the length of the lesson', () => {
  const { page, calls, play } = openLesson();
  play(LENGTH - 5);
  for (const step of [10, 15, -15]) page.keyboardSeek(step);
  expect(calls.filter(([name]) => name === 'seek').map(([, second]) => second)).toEqual([2700, 2700, 2700]);
  page.keyboardSeek(-15);
  expect(calls.at(-1)).toEqual(['seek', 2690]);
});

test('after the end, Space does nothing, and an arrow key plays on from an earlier second', () => {
  const { page, calls, events, play } = openLesson({ record: { path: '/one.m3u8' } });
  play(LENGTH);
  events.playStop!();
  calls.length = 0;
  page.resumeOrPause(true);
  for (const step of [10, -15]) page.keyboardSeek(step);
  expect(calls).toEqual([['seek', LENGTH], ['seek', LENGTH - 5], ['play']]);
});

test.each([
  ['/a.m3u8', '系统出现异常，请刷新重试', '刷新', '该文件被损坏，请删除该文件并重新缓存', ''],
  ['https://a/b', '视频播放失败，请刷新重试', '刷新', '视频播放失败，请刷新重试', '刷新'],
])(
  'the message for a failure of %s says what helps',
  (lessonVideo, stalledText, stalledButton, brokenText, brokenButton) => {
    const { page, events } = openLesson({ address: { lessonVideo } });
    const readMessage = () => [page.state.failedDesc, page.state.failedBtn];
    events.networkError!();
    expect(readMessage()).toEqual([stalledText, stalledButton]);
    events.abnormalHandler!({ code: 5 }, 10_001);
    expect(readMessage()).toEqual([stalledText, stalledButton]);
    events.abnormalHandler!({ code: 10_001 }, 10_001);
    expect(readMessage()).toEqual([brokenText, brokenButton]);
    expect(page.state.isPlayerStop).toBe(brokenButton !== '');
  },
);

test('chat lines appear once, at their second, and a jump in the video leaves out those in between', async () => {
  const createMessage = (videoTime: number) => ({ videoTime, content: String(videoTime) });
  const minutes = [
    [0, 1, 2, 58, 59],
    [60, 61],
  ].map(seconds => seconds.map(createMessage));
  const fetchChat = vi.fn(async (second: number) => {
    const minute = Math.floor(second / 60);
    if (minute > 1) throw new Error('no network');
    return { errNo: 0, data: { dataList: [{ time: minute * 60, msgList: minutes[minute] }] } };
  });
  const chat = new ChatReplay(fetchChat as never);
  const listShownSeconds = () => chat.state.msgList.map(({ content }) => Number(content));
  await Promise.resolve();
  for (const second of [0, 0, 2, 57]) chat.advanceTo(second);
  expect(listShownSeconds()).toEqual([0, 1, 2]);
  chat.advanceTo(59);
  chat.advanceTo(60);
  await vi.waitFor(() => expect(chat.advanceTo(61)).toBe(true));
  expect(listShownSeconds()).toEqual([0, 1, 2, 58, 59, 60, 61]);
  for (const second of [120, 121, 122]) chat.advanceTo(second);
  await vi.waitFor(() => expect(chat.state.isMissing).toBe(true));
  expect(fetchChat.mock.calls.map(([second]) => second)).toEqual([0, 60, 120]);
  chat.advanceTo(59);
  expect(chat.state.isMissing).toBe(false);
});

test('a question is open from its start to its end, and the order of the chosen letters does not matter', () => {
  const createExercise = (startTime: number | string, endTime: number | string) => ({
    startTime,
    endTime,
    options: 'A,B',
    answer: 'B,A',
  });
  const list = exercisesOf([
    createExercise(5, 5),
    createExercise(-1, 4),
    createExercise('9', '20'),
    createExercise(15, 30),
  ] as never);
  expect(list.map(({ answer }) => answer)).toEqual(['BA', 'BA']);
  expect([8, 9, 15, 19, 20, 30].map(second => findExerciseIndex(list, second))).toEqual([-1, 0, 0, 0, 1, -1]);
  expect([isRight('AC', 'C,A'), isRight('A', 'A,C')]).toEqual([true, false]);
  const options = ['A', 'B', 'C'];
  expect(toggleLetter(['C'], 'A', options, true)).toEqual(['A', 'C']);
  expect(toggleLetter(['A'], 'B', options, false)).toEqual(['B']);
  expect(toggleLetter(['B'], 'B', options, false)).toEqual([]);
});

test('a card that is dragged stays inside its area', () => {
  const [card, area] = [
    { width: 100, height: 50 },
    { width: 400, height: 300 },
  ];
  const movement = { x: -5, y: 5 };
  expect(movePlace({ left: 0, bottom: 0 }, movement, card, area)).toEqual({ left: 0, bottom: 0 });
  expect(movePlace({ left: 20, bottom: 20 }, movement, card, area)).toEqual({ left: 15, bottom: 15 });
  expect(snapPlace({ left: 310, bottom: 260 }, card, area, 60)).toEqual({ left: 294, bottom: 244 });
  expect(snapPlace({ left: -4, bottom: -4 }, card, area, 60)).toEqual({ left: 0, bottom: 60 });
});

test('the progress bar writes times, finds the second at a position, and leaves out marks that are too close', () => {
  expect([65, 3599, 6000].map(formatTime)).toEqual(['01:05', '59:59', '100:00']);
  expect([65, 3600].map(formatElapsedTime)).toEqual(['01:05', '00:00']);
  expect([3, 105, 996].map(place => secondAt(place, 1000, 2000))).toEqual([0, 200, undefined]);
  const starts = [30, 100, 150, 151, 280].map(startTime => ({ startTime }));
  expect(marksOf(starts as never).map(({ startTime }) => startTime)).toEqual([30, 151, 280]);
});

test.each([
  ['qa_1', /test.*\/qa_1\.jpg$/],
  ['qel12_a', /img12\..*\/qel12_a\.jpg$/],
  ['QEL12_a', /\/\/img\..*\/QEL12_a\.jpg$/],
  ['a.PNG', /^a\.PNG$/],
  ['', /^$/],
])('the address of the picture "%s" matches %s', (id, address) => {
  expect(qel_image_src(id)).toMatch(address);
});
