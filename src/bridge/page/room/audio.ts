/** Sounds of a classroom page. They play in the page, each under an id, and report to the caller's callback. */

export const AudioStatusCode = {
  SUCCESS: 200,
  PLAYBACK_ENDED: 202,
  NOT_FOUND: 404,
  INTERNAL_ERROR: 500,
} as const;

export interface AudioParams {
  srcName?: string;
  audioId?: string;
  /** Only 1 repeats the sound; any other number but 0 merely keeps its player. */
  loop?: number;
  /** Seconds. */
  position?: number;
  speed?: number;
  /** Fetched while it plays. */
  longAudio?: boolean;
}
export interface AudioCallbackRecord {
  code: (typeof AudioStatusCode)[keyof typeof AudioStatusCode];
  name: string;
  url: string | undefined;
  audioId: string | undefined;
  data: object;
  message?: string;
}
type AudioCallback = (record: AudioCallbackRecord) => void;
interface AudioPlayerEntry extends Required<Pick<AudioParams, 'srcName' | 'audioId'>> {
  audio: HTMLAudioElement;
  cb: AudioCallback | undefined;
}
type AudioMethod = (params: AudioParams, cb?: AudioCallback) => void;

export interface AudioHost {
  /** In a meeting the room's page plays for all others. */
  isMeeting(): boolean;
  callH5PluginAction(action: string, params: unknown, callback?: AudioCallback): void;
}

export function createAudioMethods(host: AudioHost) {
  const playList = new Map<string, AudioPlayerEntry>();

  /** Removes a sound. Its element is made to load nothing, which frees the memory. */
  const cleanupAudio = (id: string) => {
    const entry = playList.get(id);
    playList.delete(id);
    if (!entry) return;
    try {
      entry.audio.pause();
      entry.audio.src = '';
      entry.audio.load();
    } catch (error) {
      console.warn('清理音频资源失败', id, error);
    }
  };

  const withMeetingMode =
    (name: 'startAudio' | 'closeAudio', method: AudioMethod): AudioMethod =>
    (params, cb) => {
      if (!host.isMeeting()) return method(params, cb);
      host.callH5PluginAction(name, params, cb);
      console.log(`会议模式代理调用${name}, 参数:`, JSON.stringify(params));
    };

  const startAudio: AudioMethod = (params, cb) => {
    const { srcName = '', loop = 0, position = 0, longAudio = false } = params;
    const audioId = params.audioId || srcName;
    const createRecord = (code: AudioCallbackRecord['code']) => ({
      code,
      name: 'startAudio',
      url: srcName,
      audioId,
      data: {},
    });
    console.log('AudioManager_startAudio_start_开始播放', srcName, audioId);
    cleanupAudio(audioId);
    const audio = new Audio(srcName);
    audio.loop = loop === 1;
    if (longAudio) audio.preload = 'metadata';
    const entry: AudioPlayerEntry = { audio, cb: isFunction(cb) ? cb : undefined, srcName, audioId };
    playList.set(audioId, entry);
    audio.addEventListener('ended', () => {
      // Ignore the end of a sound that was removed. Another one may have its id by now.
      if (playList.get(audioId) !== entry) return;
      entry.cb?.(createRecord(AudioStatusCode.PLAYBACK_ENDED));
      // The callback may have started the sound again.
      if (!loop && playList.get(audioId) === entry) cleanupAudio(audioId);
      console.log('AudioManager_startAudio_end_播放结束', srcName, audioId);
    });
    audio.play().then(
      () => console.log('音频开始播放成功', audioId),
      error => console.warn('音频播放Promise错误', audioId, messageOf(error)),
    );
    if (position > 0) seekWhenLoaded(audio, position);
    entry.cb?.(createRecord(AudioStatusCode.SUCCESS));
  };

  /** A sound that pauses isn't closed: pages rely on finding it again. */
  const closeAudio: AudioMethod = ({ srcName = '', audioId: requestedId }, cb) => {
    const audioId = requestedId || srcName;
    console.log('AudioManager_closeAudio_start_停止播放', audioId);
    const isPlaying = playList.get(audioId)?.audio.paused === false;
    if (isPlaying) cleanupAudio(audioId);
    console.log('AudioManager_closeAudio_end_停止播放完成', audioId);
    const code = isPlaying ? AudioStatusCode.SUCCESS : AudioStatusCode.NOT_FOUND;
    if (isFunction(cb)) cb({ code, name: 'closeAudio', url: srcName, audioId, data: {} });
  };

  /** Creates a method for a sound that was started. Its result becomes the `data` of the record that the caller gets. */
  const createSoundMethod =
    (name: string, method: (audio: HTMLAudioElement, params: AudioParams) => unknown): AudioMethod =>
    (params, cb) => {
      const { srcName: url, audioId } = params;
      const baseRecord = { name, url, audioId };
      const audio = playList.get(audioId ?? '')?.audio;
      const notify: AudioCallback = record => isFunction(cb) && cb(record);
      console.log(`AudioManager_start_${name}`, url, audioId);
      if (!audio) {
        notify({ code: AudioStatusCode.NOT_FOUND, ...baseRecord, data: {}, message: '音频资源未找到' });
        console.log('AudioManager_end_找不到资源_', name, url, audioId);
        return;
      }
      try {
        const data = method(audio, params);
        notify({ code: AudioStatusCode.SUCCESS, ...baseRecord, data: data ?? {} });
        console.log('AudioManager_end_成功_', name, url, audioId);
      } catch (error) {
        console.error('AudioManager_error_', name, error);
      }
    };

  return {
    startAudio: withPromise(withMeetingMode('startAudio', withErrorRecord('startAudio', startAudio))),
    closeAudio: withPromise(withMeetingMode('closeAudio', withErrorRecord('closeAudio', closeAudio))),
    pauseAudio: withPromise(createSoundMethod('pauseAudio', audio => audio.pause())),
    resumeAudio: withPromise(createSoundMethod('resumeAudio', resume)),
    seekAudio: withPromise(
      createSoundMethod('seekAudio', (audio, { position = -1 }) => {
        if (position >= 0 && position < audio.duration) audio.currentTime = position;
      }),
    ),
    speedAudio: withPromise(
      createSoundMethod('speedAudio', (audio, { speed = 0 }) => {
        if (speed >= 0.1 && speed <= 16) audio.playbackRate = speed;
      }),
    ),
    getAudioCurPosition: withPromise(
      createSoundMethod('getAudioCurPosition', audio => ({ total: Math.floor(audio.currentTime) })),
    ),
    getAudioDuration: withPromise(
      createSoundMethod('getAudioDuration', audio => ({ duration: Math.floor(audio.duration) })),
    ),
    getAudioStatus: withPromise(
      createSoundMethod('getAudioStatus', audio => ({
        isPlaying: !audio.paused && !audio.ended,
        isPaused: audio.paused,
        currentTime: audio.currentTime,
        duration: audio.duration,
        playbackRate: audio.playbackRate,
      })),
    ),
    cleanupAll(): void {
      for (const id of [...playList.keys()]) cleanupAudio(id);
      console.log('所有音频资源已清理');
    },
    /** The ids of the sounds that play or pause. */
    getPlayListInfo(): { count: number; items: string[] } {
      const items = [...playList.keys()];
      return { count: items.length, items };
    },
  };
}

const isFunction = (value: unknown): value is AudioCallback => typeof value === 'function';
const messageOf = (error: unknown) => (error instanceof Error ? error.message : '未知错误');

function seekWhenLoaded(audio: HTMLAudioElement, position: number): void {
  const seek = () => {
    if (position < audio.duration) audio.currentTime = position;
  };
  if (audio.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) seek();
  else audio.addEventListener('loadedmetadata', seek, { once: true });
}

function resume(audio: HTMLAudioElement, { audioId }: AudioParams): void {
  if (!audio.paused) return;
  audio.play().catch(error => console.warn('恢复播放失败', audioId, messageOf(error)));
}

/** If a sound can't be started or closed, the callback gets a record of the error before the call fails. */
const withErrorRecord =
  (name: 'startAudio' | 'closeAudio', method: AudioMethod): AudioMethod =>
  (params, cb) => {
    try {
      method(params, cb);
    } catch (error) {
      const logText = name === 'startAudio' ? 'error_播放音频失败:' : 'error_停止音频失败:';
      console.error(`AudioManager_${name}_${logText}`, error);
      const { srcName: url, audioId } = params ?? {};
      const code = AudioStatusCode.INTERNAL_ERROR;
      if (isFunction(cb)) {
        cb({ code, name, url, audioId: audioId || url, data: {}, message: messageOf(error) });
      }
      throw error;
    }
  };

/**
 * Makes a method return a promise, which only tells that the call is over. If the page gives no callback, the promise
 * rejects with the first record, even if that reports a success. Pages rely on this.
 */
function withPromise(method: AudioMethod) {
  const call = (...args: [params: AudioParams, cb?: AudioCallback]) =>
    new Promise<void>((resolve, reject) => {
      method(args[0], args.length > 1 ? args[1] : reject);
      resolve();
    });
  return Object.assign(call, { multiCallback: true });
}
