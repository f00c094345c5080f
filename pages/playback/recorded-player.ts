/** Controls the plug-in that plays recordings, and passes its events on to the page. */
import type { DacetHost } from '../kit/dacet-client';
import type { createNaClModule, PlugInElement } from './plug-ins/plug-in';

/** The picture of a recording that also shows the teacher. */
const FRAME = { width: 1280, height: 720 };

/** The player's events. Numbers are seconds. */
export interface PlayerEvents {
  playStart?(): void;
  getMaxDulation?(seconds: number): void;
  timeUpdate?(seconds: number): void;
  buffering?(): void;
  playStop?(): void;
  /** The film between these seconds could not be read. */
  skipped?(from: number, to: number): void;
  networkError?(): void;
  /** `failure` says which code of the record means a failure: false means any but 0. */
  abnormalHandler?(record: { code?: number }, failure: false | 10001): void;
  getUtcTime?(seconds: number): void;
  getPicData?(): void;
}

export interface PlayerOptions {
  /** "tss": the teacher has a separate place. */
  type?: 'default' | 'tss';
  streamEl?: HTMLElement;
  headEl?: HTMLElement;
  events?: PlayerEvents;
}

export interface StartOptions {
  url: string;
  /** Seconds. */
  pos: number;
  /** A list as JSON text. */
  urlList: string;
}

interface Dependencies {
  embed: typeof createNaClModule;
  host: Pick<DacetHost, 'invokeMethod'>;
  /** Tells how long the student has been watching. */
  heartbeat: { send(): void; stop(): void };
  screenConfig: { screenSwitch: 0 | 1; avatarWidth?: number; avatarHeight?: number };
}

type Parameters = Record<string, unknown> & { type?: string; code?: number };

/** Seconds. A seek to an earlier second goes to this one, because a recording shows nothing before it. */
const FIRST_SECOND = 15;
const BUFFERING_LIMIT_MS = 5000;
const STALL_LIMIT_MS = 60_000;

export class PpapiRecordPlayer {
  private element: PlugInElement | undefined;
  private settings: PlayerOptions = {};
  private position = 0;
  private utcListener: ((seconds: number) => void) | undefined;
  /** Not cleared when it fires, so that one wait reports one failure. */
  private bufferingTimer: ReturnType<typeof setTimeout> | undefined;
  private stallTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly dependencies: Dependencies) {}

  createPlayer(options: PlayerOptions = {}): PlugInElement {
    if (this.element) return this.element;
    this.settings = { ...this.settings, ...options };
    const { type, streamEl, headEl } = this.settings;
    const stream = this.embed(streamEl, 'stream');
    this.element = stream;
    if (type === 'tss') {
      stream.postMessage(createRequest('set_mode', { mode: 'stream' }));
      this.embed(headEl, 'head').postMessage(createRequest('set_mode', { mode: 'head' }));
    }
    return stream;
  }

  private embed(el: HTMLElement | undefined, mode: string): PlugInElement {
    const handler = ({ data }: MessageEvent<string>) => this.onMessage(JSON.parse(data));
    return this.dependencies.embed({ kind: 'player', el, mode, width: '100%', height: '100%', handler });
  }

  reStart({ url, pos, urlList }: StartOptions): unknown {
    this.stopBufferingTimer();
    // The player drops the old recording without an event, and the new one may never start.
    this.dependencies.heartbeat.stop();
    const options = { time_callback_spacing: 1000, speaker_index: -1, is_encode: true };
    const parameters = { url, pos, urlList: JSON.parse(urlList), ...options, ...this.computeLayout() };
    return this.send('start_player', parameters, 'abnormalHandler');
  }

  private computeLayout(): object {
    const { screenSwitch, avatarWidth = 320, avatarHeight = 240 } = this.dependencies.screenConfig;
    if (screenSwitch !== 1) return {};
    const stream_w = FRAME.width - avatarWidth;
    return {
      ...{ stream_x: 0, stream_y: 0, stream_w, stream_h: FRAME.height },
      ...{ head_x: stream_w, head_y: 0, head_w: avatarWidth, head_h: avatarHeight },
    };
  }

  play = () => this.send('resume_player');
  pause = () => this.send('pause_player');

  seek(seconds: number): unknown {
    if (!this.element) return false;
    // The wait begins anew. A recording that is still being opened sends no further event.
    if (this.bufferingTimer) {
      this.stopBufferingTimer();
      this.startBufferingTimer();
    }
    return this.send('seek', { pos: seconds > FIRST_SECOND - 1 ? seconds : FIRST_SECOND });
  }

  /** 0 to 100. */
  setVolum = (level: number) => this.send('set_volumn', { volumn: level });
  /** "1.5X" */
  setPlaySpeed = (text: string) =>
    this.send('set_speed', { speed: Number.parseFloat(text) }, 'setCurrentSpeed');

  /** Saves the picture that the player shows to the path. */
  snipping(path: string): void {
    this.element!.postMessage(createRequest('snipping', { img_path: path }, 'getPicData', 'module_live'));
  }

  getUtcTime(listener?: unknown): void {
    if (typeof listener === 'function') this.utcListener = listener as (seconds: number) => void;
    this.element?.postMessage(createRequest('get_player_utcTime', {}, 'getUtcTime', 'module_live'));
  }

  getCurrentPlayTime = () => this.position;

  /** Logs the last record first: the page may be gone as soon as it has asked to leave. */
  exit(): void {
    this.dependencies.heartbeat.stop();
    this.dependencies.host.invokeMethod('VideoShowExit');
  }

  showScreenShot(path: string): void {
    this.dependencies.host.invokeMethod('Explorer', path);
  }

  /** Returns false before there is a player. */
  private send(method: string, parameters: object = {}, callback?: string): unknown {
    if (!this.element) return false;
    return this.element.postMessage(createRequest(method, parameters, callback));
  }

  private onMessage({ callback, parameters }: { callback: string; parameters: Parameters }): void {
    const { events = {} } = this.settings;
    const nUtcTime = Number(parameters.nUtcTime);
    if (callback === 'getUtcTime' && nUtcTime >= 0 && events.getUtcTime) {
      this.utcListener?.(nUtcTime);
      events.getUtcTime(nUtcTime);
    }
    if (callback === 'getPicData') events.getPicData?.();
    if (callback === 'abnormalHandler') {
      if (parameters.code !== 0) this.stopBufferingTimer();
      events.abnormalHandler?.(parameters, false);
    }
    this.reactions[parameters.type ?? '']?.(parameters, events);
  }

  private readonly reactions: Record<string, (parameters: Parameters, events: PlayerEvents) => void> = {
    OnPlayerStart: (_, events) => {
      events.playStart?.();
      clearTimeout(this.stallTimer);
      this.dependencies.heartbeat.send();
      this.stopBufferingTimer();
    },
    OnPlayerMaxDulationTime: ({ max_dulation_time }, events) =>
      events.getMaxDulation?.(Number(max_dulation_time)),
    OnPlayerDulation: ({ dulation }, events) => {
      this.position = Number(dulation);
      events.timeUpdate?.(this.position);
    },
    OnBuffering: (_, events) => {
      events.buffering?.();
      clearTimeout(this.stallTimer);
      this.stallTimer = setTimeout(() => this.dependencies.heartbeat.stop(), STALL_LIMIT_MS);
      this.startBufferingTimer();
    },
    OnPlayerPause: () => {
      this.dependencies.heartbeat.stop();
      this.stopBufferingTimer();
    },
    OnPlayerResume: () => this.dependencies.heartbeat.send(),
    OnPlayerStop: (_, events) => {
      events.playStop?.();
      this.dependencies.heartbeat.stop();
      this.stopBufferingTimer();
    },
    OnPlayerSkip: ({ from, to }, events) => events.skipped?.(Number(from), Number(to)),
    OnError: (parameters, events) => {
      this.dependencies.heartbeat.stop();
      this.stopBufferingTimer();
      events.abnormalHandler?.(parameters, 10_001);
    },
  };

  private startBufferingTimer(): void {
    this.bufferingTimer ??= setTimeout(() => this.settings.events?.networkError?.(), BUFFERING_LIMIT_MS);
  }

  private stopBufferingTimer(): void {
    clearTimeout(this.bufferingTimer);
    this.bufferingTimer = undefined;
  }
}

const createRequest = (
  method: string,
  parameters: object,
  callback = 'callback',
  module = 'module_player',
) => ({
  module,
  method,
  parameters,
  callback,
});
