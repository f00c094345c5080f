import { beforeEach, expect, test, vi } from 'vitest';
import { LectureLoadState } from '../areas/load-state';
import { createCommonData } from '../lesson/common-data';
import { PageBus } from '../page/bus';
import { LessonPlayback } from './lesson-playback';

const POSITION_KEY = '310-8100-21';
const LENGTH_SECONDS = 600;
const storedItems = new Map<string, string>();

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  storedItems.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storedItems.get(key) ?? null,
    setItem: (key: string, value: string) => void storedItems.set(key, value),
  });
});

/** Plays a second in a second, as the real one does, and answers a seek at once. */
class FakePlayer {
  position = 0;
  isPlaying = false;
  speed = 0;
  volume = -1;
  isOpen = false;
  private handlers = new Map<string, (...values: never[]) => void>();
  private clock: ReturnType<typeof setInterval> | undefined;

  async init(): Promise<undefined> {
    this.isOpen = true;
    this.clock ??= setInterval(() => {
      if (this.isPlaying) this.position = Math.min(LENGTH_SECONDS, this.position + 1);
    }, 1000);
  }
  on = (eventName: string, handler: (...values: never[]) => void) =>
    void this.handlers.set(eventName, handler);
  emit = (eventName: string, ...values: unknown[]) => this.handlers.get(eventName)?.(...(values as never[]));
  play = async () => {
    this.isPlaying = true;
  };
  pause = () => {
    this.isPlaying = false;
  };
  seek = (position: number) => {
    this.position = position;
    this.emit('onSeekCompleted');
  };
  setPlaySpeed = (speed: number) => {
    this.speed = speed;
  };
  setVol = (volume: number) => {
    this.volume = volume;
  };
  getduration = () => LENGTH_SECONDS;
  getCurrentPosition = () => this.position;
  destroy = () => {
    clearInterval(this.clock);
    this.clock = undefined;
    Object.assign(this, { isOpen: false, isPlaying: false, position: 0 });
    this.handlers.clear();
  };
}

const record = {
  id: '8100',
  path: '/lesson/index.m3u8',
  // The package has an id of its own, under which the client keeps nothing.
  extInfo: { uid: '21', lessonId: 8100, courseId: 310, mixRoomPlayBackData: { id: 5 } },
};

async function openRoom({ playlistPath = '/tmp/play.m3u8', hasFirstFrame = true } = {}) {
  const player = new FakePlayer();
  const bus = new PageBus();
  const execute = vi.fn(async (method: string) => (method === 'getDecodeM3U8Path' ? playlistPath : null));
  const callbacks = { onMissing: vi.fn(), onPreviewFailed: vi.fn(), toast: vi.fn() };
  const playback = new LessonPlayback({
    lesson: createCommonData(record as never),
    player,
    bus,
    host: {},
    execute,
    findDrawTarget: async () => ({}),
    showPicture: () => {},
    ...callbacks,
  });
  const showFirstFrame = async () => {
    await vi.advanceTimersByTimeAsync(0);
    player.emit('onPrepared');
    player.emit('onFirstVideo');
  };
  bus.emit('INIT_PLAYER');
  if (hasFirstFrame) await showFirstFrame();
  else await vi.advanceTimersByTimeAsync(0);
  const getSaveCalls = () => execute.mock.calls.filter(([method]) => method === 'saveOfflinePlayProgress');
  return { player, bus, playback, showFirstFrame, getSaveCalls, ...callbacks };
}

test('playback resumes at the last second, even if the page ended without leaving the lesson', async () => {
  const firstRoom = await openRoom();
  await vi.advanceTimersByTimeAsync(42_500);
  expect(storedItems.get(POSITION_KEY)).toBe('42');
  firstRoom.player.destroy();
  const { player, playback } = await openRoom();
  expect([player.position, playback.state.currentSecond, player.volume]).toEqual([42, 42, 50]);
});

test.each([LENGTH_SECONDS, 900])(
  'a lesson left at second %i of 600 starts from the beginning',
  async second => {
    storedItems.set(POSITION_KEY, String(second));
    const { playback, player } = await openRoom();
    await vi.advanceTimersByTimeAsync(3000);
    expect([player.position, playback.state.isFinishLesson]).toEqual([3, false]);
  },
);

test.each([
  [330, 55],
  [1, 1],
  [600, 100],
])('leaving at second %i of 600 saves a progress of %i percent, once', async (second, playProgress) => {
  const { playback, getSaveCalls, player } = await openRoom();
  playback.seek(second);
  playback.leave();
  playback.leave();
  expect(getSaveCalls()).toEqual([['saveOfflinePlayProgress', { uid: '21', id: '8100', playProgress }]]);
  expect(player.isOpen).toBe(false);
});

test('leaving before the first frame keeps the stored second', async () => {
  storedItems.set(POSITION_KEY, '120');
  const { playback, getSaveCalls, onMissing } = await openRoom({ playlistPath: '', hasFirstFrame: false });
  expect(onMissing).toHaveBeenCalled();
  playback.leave();
  expect([storedItems.get(POSITION_KEY), getSaveCalls()]).toEqual(['120', []]);
});

test('a lesson that has ended starts again, and counts as fully watched', async () => {
  const { playback, player, getSaveCalls } = await openRoom();
  playback.seek(598);
  await vi.advanceTimersByTimeAsync(4000);
  expect([player.isPlaying, playback.state.isFinishLesson]).toEqual([true, true]);
  expect(playback.state.currentSecond).toBeLessThan(5);
  playback.leave();
  expect(getSaveCalls()).toMatchObject([['saveOfflinePlayProgress', { playProgress: 100 }]]);
});

test('a seek that ends while the student already chooses another second leaves that choice alone', async () => {
  const { playback, player } = await openRoom();
  playback.seek(100);
  playback.holdPosition();
  playback.state.currentSecond = 300;
  player.emit('onSeekCompleted');
  await vi.advanceTimersByTimeAsync(3000);
  expect(playback.state.currentSecond).toBe(300);
  playback.releasePosition();
  playback.seek(300);
  await vi.advanceTimersByTimeAsync(3000);
  expect(playback.state.currentSecond).toBe(303);
});

test('a pause holds if the seek before it is carried out later, and the next seek resumes the lesson', async () => {
  const { playback, player } = await openRoom();
  const askedAt = performance.now();
  await vi.advanceTimersByTimeAsync(100);
  playback.pause();
  playback.seek(100, askedAt);
  expect([player.position, player.isPlaying, playback.state.isPaused]).toEqual([100, false, true]);
  playback.seek(200);
  expect([player.isPlaying, playback.state.isPaused]).toEqual([true, false]);
});

test('after a failure of the player the lesson restarts at the same second, with the speed that the student chose', async () => {
  const { playback, player, bus, showFirstFrame } = await openRoom();
  const states: unknown[] = [];
  bus.on('CHANGE_PLAY_STATUS', state => states.push(state));
  playback.setSpeed('1.5x');
  playback.seek(200);
  player.emit('onError', 3, 'broken');
  player.position = 0;
  await vi.advanceTimersByTimeAsync(5000);
  expect([playback.state.isPaused, storedItems.get(POSITION_KEY)]).toEqual([true, '200']);
  bus.emit('TEACHER_VIDEO_REFRESH');
  await showFirstFrame();
  expect([player.position, player.speed, player.isPlaying]).toEqual([200, 1.5, true]);
  expect(states).toEqual([LectureLoadState.loadFail, null]);
});

test('a low speaker volume is reported once each time it changes', async () => {
  const { player, toast } = await openRoom();
  for (const level of [5, 5, 6, 20, 5]) {
    player.emit('OnSpkLevelChangeEvent', level);
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(toast).toHaveBeenCalledTimes(3);
});
