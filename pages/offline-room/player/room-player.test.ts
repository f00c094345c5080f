import { beforeEach, expect, test, vi } from 'vitest';
import { LessonFilmPlayer } from './room-player';

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}));

test('"play" opens the film only once the player is ready, and "pause" names that player', async () => {
  const prepareAndPlay = vi.fn();
  const pause = vi.fn();
  class QelMediaPlayer {
    prepareAndPlay = prepareAndPlay;
    pause = pause;
    setupPlayerSdk = async () => {};
    distributePlayer = () => 0;
    getStatus = () => 0;
    on = () => {};
  }
  const dependencies = { host: { QELPLAYER: { QelMediaPlayer } }, lesson: {}, isDrawnByClient: false };
  const player = new LessonFilmPlayer(dependencies as never);
  const whenReady = player.init({ url: '/tmp/play.m3u8', uid: 7, lessonId: 1, appId: 2, liveroomId: 3 });
  await player.play();
  expect(prepareAndPlay).not.toHaveBeenCalled();
  await whenReady;
  await player.play();
  expect(prepareAndPlay).toHaveBeenCalledOnce();
  player.pause();
  expect(pause).toHaveBeenCalledWith(0);
});
