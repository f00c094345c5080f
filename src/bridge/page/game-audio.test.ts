import { expect, test, vi } from 'vitest';
import { createGameAudio } from './game-audio';

test('a function of the game that fails keeps no sound from starting or stopping', async () => {
  const sounds: { paused: boolean }[] = [];
  class FakeAudio extends EventTarget {
    paused = false;
    readyState = 4;
    constructor() {
      super();
      sounds.push(this);
    }
    async play() {}
    pause() {
      this.paused = true;
    }
  }
  vi.stubGlobal('Audio', FakeAudio);
  vi.stubGlobal('HTMLMediaElement', { HAVE_CURRENT_DATA: 2 });
  const { startAudio, closeAudio } = createGameAudio();
  const multiCallback = () => {
    throw new Error('the scene has gone');
  };
  for (const audioId of ['music', 'voice', 'music']) {
    await startAudio({ srcName: 'a.mp3', audioId, multiCallback });
  }
  expect(sounds.map(({ paused }) => paused)).toEqual([true, false, false]);
  await closeAudio({});
  expect(sounds.every(({ paused }) => paused)).toBe(true);
});
