/** Plays a recording in the page. On the page with a teacher's place, one player fills two elements. */
import { takeVideoPicture } from '../../../src/bridge/page/media/frame-picture';
import { PlayerEngine, PlayerStatus } from '../../../src/bridge/page/media/player-engine';
import type { DacetHost } from '../../kit/dacet-client';
import { copyPart, type Part, showVideo, WHOLE_PICTURE } from '../../kit/film-picture';
import type { PlugIn, SendAnswer } from './plug-in';

type Layout = Partial<Record<`${'stream' | 'head'}_${'x' | 'y' | 'w' | 'h'}`, number>>;

interface StartParameters extends Layout {
  url: string;
  /** Seconds. */
  pos: number;
  /** Other addresses of the same recording. */
  urlList: (string | { url?: string })[];
  /** Milliseconds. */
  time_callback_spacing: number;
}
interface Message {
  method: string;
  parameters: StartParameters & {
    pos: number;
    volumn: number;
    speed: number;
    mode: string;
    img_path: string;
  };
  callback: string;
}

/** Codes of a recording that doesn't open, and of one that breaks off. */
const NOT_OPENED = 1;
const BROKEN_OFF = 10_001;

/** The place for the second part of the picture. */
let headElement: HTMLElement | undefined;

const partOf = (layout: StartParameters, name: 'stream' | 'head'): Part => ({
  x: layout[`${name}_x`]!,
  y: layout[`${name}_y`]!,
  width: layout[`${name}_w`]!,
  height: layout[`${name}_h`]!,
});

export const recordPlayer: PlugIn = (element, sendAnswer) => {
  let player: PlayerEngine | undefined;
  const methods: Record<string, (message: Message) => void> = {
    set_mode({ parameters: { mode } }) {
      if (mode === 'head') headElement = element;
    },
    start_player({ parameters, callback }) {
      player?.destroy();
      player = startPlayer(element, parameters, callback, sendAnswer);
    },
    resume_player() {
      player?.resume();
      sendAnswer('callback', { type: 'OnPlayerResume' });
    },
    pause_player() {
      player?.pause();
      sendAnswer('callback', { type: 'OnPlayerPause' });
    },
    // A recording that is still being opened begins there.
    seek: ({ parameters: { pos } }) => player?.seekTo(1, pos),
    set_volumn: ({ parameters: { volumn } }) => player?.setVol(1, volumn),
    set_speed: ({ parameters: { speed } }) => player?.setPlaySpeed(1, speed),
    get_player_utcTime: ({ callback }) =>
      sendAnswer(callback, { nUtcTime: player?.getCurrentPosition() ?? 0 }),
    snipping({ parameters: { img_path }, callback }) {
      if (player?.element.videoWidth) savePicture(player.element, img_path, () => sendAnswer(callback, {}));
    },
  };
  return (message: Message) => methods[message.method]?.(message);
};

function startPlayer(
  element: HTMLElement,
  parameters: StartParameters,
  callback: string,
  sendAnswer: SendAnswer,
): PlayerEngine {
  const player = new PlayerEngine();
  const { element: video } = player;
  const sendEvent = (type: string, details = {}) => sendAnswer('callback', { type, ...details });
  let isOpen = false;
  let isWaiting = true;

  player.on('onPrepared', () => {
    isOpen = true;
    sendAnswer(callback, { code: 0 });
    sendEvent('OnPlayerMaxDulationTime', { max_dulation_time: player.getDuration() });
  });
  player.on('onError', () => {
    if (isOpen) sendEvent('OnError', { code: BROKEN_OFF });
    else sendAnswer(callback, { code: NOT_OPENED });
  });
  player.on('onCurrentPosition', () => {
    // Until the recording is open its position is 0, and a refresh would begin there.
    if (isOpen && player.getStatus() === PlayerStatus.PLAYING) {
      sendEvent('OnPlayerDulation', { dulation: player.getCurrentPosition() });
    }
  });
  player.on('onSeekCompleted', () =>
    sendEvent('OnPlayerDulation', { dulation: player.getCurrentPosition() }),
  );
  player.on('onCompleted', () => {
    isWaiting = true;
    // The last report may be some seconds old. A recording that breaks off has not reached its length.
    const dulation = Math.min(player.getDuration(), Math.round(video.currentTime));
    sendEvent('OnPlayerDulation', { dulation });
    sendEvent('OnPlayerStop');
  });
  player.on('onSkipped', (from, to) => sendEvent('OnPlayerSkip', { from, to }));
  video.addEventListener('waiting', () => {
    isWaiting = true;
    sendEvent('OnBuffering');
  });
  // The browser sends `waiting` only once, even if the student seeks while it waits.
  video.addEventListener('seeking', () => {
    if (isWaiting && !video.paused) sendEvent('OnBuffering');
  });
  // Without this event after every wait, the page would report a network failure.
  video.addEventListener('playing', () => {
    if (isWaiting) sendEvent('OnPlayerStart');
    isWaiting = false;
  });

  const hasLayout = parameters.stream_w !== undefined;
  showVideo(element, video, hasLayout ? partOf(parameters, 'stream') : WHOLE_PICTURE, 'contain');
  if (hasLayout && headElement) copyPart(headElement, video, partOf(parameters, 'head'), 'contain');
  void player.pullAndPlay(1, {
    cdn_url: parameters.url,
    cdn_url_list: parameters.urlList.flatMap(address =>
      typeof address === 'string' ? address : (address.url ?? []),
    ),
    start_pos: parameters.pos,
    current_pos_interval: parameters.time_callback_spacing,
  });
  return player;
}

function savePicture(video: HTMLVideoElement, path: string, onSaved: () => void): void {
  const { DacetClient: client } = globalThis as unknown as { DacetClient: DacetHost };
  const onResult = ({ isSaveSuccess, errMsg }: { isSaveSuccess: boolean; errMsg: string }) => {
    client.removeEventListener('RetSavePic', onResult);
    if (isSaveSuccess) onSaved();
    else console.error('[playback]', 'a picture could not be saved', errMsg);
  };
  client.addEventListener('RetSavePic', onResult);
  client.invokeMethod('savePic', takeVideoPicture(video, path), path);
}
