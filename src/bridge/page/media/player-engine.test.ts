import { afterEach, expect, test, vi } from 'vitest';
import { PlayerEngine, PlayerStatus } from './player-engine';
import type { PlayerHost } from './players';

/** The part of a video element that the player needs. `draw` shows the next frame, as the browser would. */
class PlayedVideo extends EventTarget {
  private readonly callbacks = new Map<number, () => void>();
  private lastId = 0;
  currentTime = 0;
  play = async () => {};
  load() {}
  removeAttribute() {}
  requestVideoFrameCallback(run: () => void) {
    this.callbacks.set(++this.lastId, run);
    return this.lastId;
  }
  cancelVideoFrameCallback(id: number) {
    this.callbacks.delete(id);
  }
  async draw() {
    const dueCallbacks = [...this.callbacks.values()];
    this.callbacks.clear();
    for (const run of dueCallbacks) run();
    await new Promise(setImmediate);
    return dueCallbacks.length;
  }
}

afterEach(() => vi.unstubAllGlobals());

test('a frame is handed on once, however often the recording was begun anew', async () => {
  const video = new PlayedVideo();
  vi.stubGlobal('document', { createElement: () => video });
  const player = new PlayerEngine();
  const parameters = { start_pos: 0, current_pos_interval: 1000, cdn_url: 'https://x/lesson.mp4' };
  for (let round = 0; round < 3; round++) {
    await player.playAgain(parameters);
    expect(await video.draw()).toBe(1);
  }
  player.destroy();
  expect(await video.draw()).toBe(0);
});

test('"onPrepared" is emitted before "onFirstVideo", even if the first frame is drawn early', async () => {
  const video = new PlayedVideo();
  vi.stubGlobal('document', { createElement: () => video });
  const player = new PlayerEngine();
  const events: string[] = [];
  for (const event of ['onPrepared', 'onFirstVideo']) player.on(event, () => events.push(event));
  await player.pullAndPlay(1, { start_pos: 0, current_pos_interval: 1000, cdn_url: 'https://x/lesson.mp4' });
  await video.draw();
  video.dispatchEvent(new Event('loadedmetadata'));
  expect(events).toEqual(['onPrepared', 'onFirstVideo']);
  player.destroy();
});

test('a film resumes where decoding has failed, and fails for good if the same place fails again at once', async () => {
  const now = vi.fn();
  vi.stubGlobal('performance', { now });
  const video = Object.assign(new PlayedVideo(), {
    src: '',
    duration: 100,
    error: { code: 3, message: '' },
    pause() {},
  });
  vi.stubGlobal('document', { createElement: () => video });
  vi.stubGlobal('MediaError', { MEDIA_ERR_DECODE: 3 });
  const player = new PlayerEngine();
  const onError = vi.fn();
  player.on('onError', onError);
  await player.pullAndPlay(1, { start_pos: 0, current_pos_interval: 1000, cdn_url: 'https://x/lesson.mp4' });
  video.dispatchEvent(new Event('loadedmetadata'));
  for (const [second, timeMs] of [
    [40, 0],
    [90, 5000],
    [90, 60_000],
  ] as const) {
    now.mockReturnValue(timeMs);
    Object.assign(video, { currentTime: second, src: '', duration: Number.NaN });
    video.dispatchEvent(new Event('error'));
    player.seekTo(1, second);
    expect(video).toMatchObject({ src: 'https://x/lesson.mp4', currentTime: second });
  }
  expect(onError).not.toHaveBeenCalled();
  video.dispatchEvent(new Event('error'));
  expect(onError).toHaveBeenCalledOnce();
  player.destroy();
});

test('a seek made while a film opens at its start is reported once', async () => {
  const video = Object.assign(new PlayedVideo(), { src: '', duration: Number.NaN });
  vi.stubGlobal('document', { createElement: () => video });
  const player = new PlayerEngine();
  const onSeekCompleted = vi.fn();
  player.on('onSeekCompleted', onSeekCompleted);
  await player.pullAndPlay(1, { start_pos: 0, current_pos_interval: 1000, cdn_url: 'https://x/lesson.mp4' });
  player.seekTo(1, 0);
  // The browser sends "seeked" only when it opens the film anew at a later position.
  for (const event of ['loadeddata', 'seeked']) {
    video.dispatchEvent(new Event(event));
    expect(onSeekCompleted).toHaveBeenCalledOnce();
  }
  player.destroy();
});

test('a film that a page stops right after its start stays stopped', async () => {
  vi.stubGlobal('document', { createElement: () => new PlayedVideo() });
  vi.stubGlobal('navigator', { userAgent: '' });
  const { createPlayers } = await import('./players');
  const invokeMethod = { markPoint: async () => {}, getPCPathConfig: async () => ({}) };
  const host = { invokeMethod, getSwitches: () => undefined, port: { startValues: {} } };
  const player = new (createPlayers(host as unknown as PlayerHost, 2).QelMediaPlayer)();
  const whenOpened = player.prepareAndPlay(1, 'https://x/lesson.mp4');
  player.stop();
  await whenOpened;
  expect(player.getStatus()).toBe(PlayerStatus.IDLE);
});
