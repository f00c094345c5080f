/**
 * Sounds of a practice game. Each call returns a record; `multiCallback` hears when a sound is over. Classrooms have
 * methods of the same names (`room/audio.ts`), but these answer in another way, and pages rely on both.
 */
import { messageOf } from '../../base/tools/failures';

interface AudioRecord {
  /** 200 done, 202 the sound is over, 404 there is no such sound, 500 failure. */
  code: 200 | 202 | 404 | 500;
  name: string;
  url: string;
  audioId?: string;
  data: object;
}

interface StartParams {
  srcName: string;
  /** A sound without an id goes by its address. */
  audioId?: string;
  /** Only 1 repeats the sound. */
  loop?: number;
  /** Seconds. */
  position?: number;
  multiCallback?: (record: AudioRecord) => void;
}

interface SoundParams {
  srcName?: string;
  audioId?: string;
  position?: number;
  speed?: number;
}

interface Entry {
  audio: HTMLAudioElement;
  notifyEnd(): void;
}

/** An element that has only begun to load is given this time before it is paused. */
const LOADING_GRACE_MS = 100;

const isWithinSound = (position: number | undefined, { duration }: HTMLAudioElement): position is number =>
  position !== undefined && position > 0 && position < duration;

export function createGameAudio() {
  const playList = new Map<string, Entry>();

  const stop = (key: string) => {
    const entry = playList.get(key);
    playList.delete(key);
    if (entry) safelyPause(key, entry);
  };

  async function startAudio(params: StartParams): Promise<AudioRecord> {
    const { srcName, audioId, loop = 0, position = 0, multiCallback } = params;
    const key = audioId || srcName;
    const baseRecord = { name: 'startAudio', url: srcName };
    try {
      stop(key);
      const audio = new Audio(srcName);
      audio.loop = loop === 1;
      audio.addEventListener('loadedmetadata', () => {
        if (isWithinSound(position, audio)) audio.currentTime = position;
      });
      const notifyEnd = () => multiCallback?.({ code: 202, ...baseRecord, data: {} });
      const entry = { audio, notifyEnd };
      audio.addEventListener('ended', () => {
        if (playList.get(key) === entry) playList.delete(key);
        notifyEnd();
      });
      playList.set(key, entry);
      await audio.play();
      console.log(`AudioManager_startAudio_success_{url: ${srcName}, audioId: ${key}}`);
      return { code: 200, ...baseRecord, audioId: key, data: {} };
    } catch (error) {
      console.log('startAudio error:', error);
      return { code: 500, ...baseRecord, audioId: key, data: { error: messageOf(error) } };
    }
  }

  /** Stops a sound, or all sounds if there is none with the given id or address. */
  async function closeAudio({ audioId, srcName = '' }: SoundParams): Promise<AudioRecord> {
    const key = audioId || srcName;
    const keys = playList.has(key) ? [key] : [...playList.keys()];
    for (const keyToStop of keys) stop(keyToStop);
    const message =
      keys.length === 0 ? '未找到指定音频' : keys[0] === key ? '音频停止成功' : '所有音频停止成功';
    console.log(`AudioManager_closeAudio_end_停止播放完成 message=${message}`);
    return { code: keys.length > 0 ? 200 : 404, name: 'closeAudio', url: srcName, audioId: key, data: {} };
  }

  const createSoundMethod = (
    name: string,
    run: (audio: HTMLAudioElement, params: SoundParams) => unknown,
  ) => {
    const call = async (params: SoundParams): Promise<AudioRecord> => {
      const { srcName: url = '', audioId = '' } = params;
      const baseRecord = { name, url, audioId };
      console.log(`AudioManager_start_{propotyKey: ${name}, url: ${url}}`);
      const entry = playList.get(audioId);
      if (!entry) return { code: 404, ...baseRecord, data: { message: '找不到指定音频资源' } };
      try {
        return { code: 200, ...baseRecord, data: ((await run(entry.audio, params)) as object) ?? {} };
      } catch (error) {
        return { code: 500, ...baseRecord, data: { error: messageOf(error) } };
      }
    };
    return Object.assign(call, { multiCallback: true });
  };

  return {
    startAudio,
    closeAudio,
    pauseAudio: createSoundMethod('pauseAudio', audio => audio.pause()),
    resumeAudio: createSoundMethod('resumeAudio', audio => audio.play()),
    seekAudio: createSoundMethod('seekAudio', (audio, { position }) => {
      if (isWithinSound(position, audio)) audio.currentTime = position;
    }),
    speedAudio: createSoundMethod('speedAudio', (audio, { speed = 1 }) => {
      audio.playbackRate = speed;
    }),
    getAudioCurPosition: createSoundMethod('getAudioCurPosition', audio => ({
      total: Math.floor(audio.currentTime),
    })),
    getAudioDuration: createSoundMethod('getAudioDuration', audio => ({
      duration: Math.floor(audio.duration),
    })),
  };
}

/** Pausing an element that is still loading would make its start fail. */
function safelyPause(key: string, { audio, notifyEnd }: Entry): void {
  const pause = () => {
    if (audio.paused || audio.ended) {
      console.log(`AudioManager_safelyPauseAudio_skip_${key}`);
      return;
    }
    audio.pause();
    // Other sounds must stop and start even if the game's function fails, as it may when its scene has gone.
    try {
      notifyEnd();
    } catch (error) {
      console.error(`AudioManager_safelyPauseAudio_${key}`, error);
    }
  };
  if (audio.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) pause();
  else setTimeout(pause, LOADING_GRACE_MS);
}
