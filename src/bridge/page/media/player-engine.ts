/**
 * Plays recordings with the browser's own player, under the calls and events that pages know. Positions and lengths are
 * whole seconds.
 */
import { FramePlanes } from './frame-planes';
import { isLocalPath, isLocalPlaylist, readPlaylist, toFileUrl } from './playlist';
import { SegmentFeed } from './segment-feed';

/** One of the page's canvases. It gets each frame as planes of brightness and colour. */
export interface FrameRenderer {
  fill(width: number, height: number, planes: Uint8Array, ySize: number, uSize: number): void;
  render(): void;
}

export interface PlayParameters {
  start_pos: number;
  cdn_url?: string;
  /** The same recording at several places. */
  cdn_url_list?: string[];
  /** Milliseconds. */
  current_pos_interval: number;
  [key: string]: unknown;
}

export const PlayerStatus = { IDLE: 0, PLAYING: 3, PAUSED: 4 } as const;

type PlayerEvent =
  | 'onPrepared'
  | 'onError'
  | 'onInterrupted'
  | 'onSeekCompleted'
  | 'onFirstVideo'
  | 'onCurrentPosition'
  | 'onCompleted'
  /** A part that can't be read was left out: from which second to which. */
  | 'onSkipped'
  /** Of the computer's loudspeaker, 0 to 100. */
  | 'OnSpkLevelChangeEvent';
type Handler = (...args: unknown[]) => void;

/** After this time a video counts as shown without a frame, because a page that isn't visible draws none. */
const FIRST_FRAME_LIMIT_MS = 250;
/** Seconds that a seek stays away from the end: after the last frame the browser would wait for ever. */
const SEEK_END_MARGIN_SECONDS = 0.5;
/** Two failures that are closer together have the same cause: in seconds of the recording, and in time. */
const SAME_ERROR_SECONDS = 2;
const SAME_ERROR_INTERVAL_MS = 10_000;

export class PlayerEngine {
  private readonly renderers: readonly FrameRenderer[];
  private readonly handlers = new Map<string, Handler[]>();
  private readonly video = document.createElement('video');
  private readonly frames = new FramePlanes(this.video);
  private feed: SegmentFeed | undefined;
  protected addresses: string[] = [];
  private status: number = PlayerStatus.IDLE;
  /** The length when the page was told of it. The browser corrects its own value later by some milliseconds. */
  private duration = 0;
  private isPrepared = false;
  /**
   * Whether a frame was drawn. "onFirstVideo" also waits for the recording's length, which may come later, because
   * pages need it to return to their position.
   */
  private hasDrawn = false;
  protected hasEmittedFirstVideo = false;
  /** The second of the recording at which the browser failed last, and when that was, in milliseconds. */
  private lastErrorPosition = Number.NEGATIVE_INFINITY;
  private lastErrorTime = 0;
  private isSeeking = false;
  /** Where the film begins. A seek may come while its playlist is being read. */
  private startPosition = 0;
  /** The browser's number for the frame that is waited for. */
  private frameCallbackId = 0;
  private positionTimer: ReturnType<typeof setInterval> | undefined;

  constructor({ renderpool }: { renderpool?: readonly FrameRenderer[]; useD3D?: boolean } = {}) {
    this.renderers = renderpool ?? [];
    const { video } = this;
    video.addEventListener('loadedmetadata', () => this.handleMetadata());
    video.addEventListener('loadeddata', () =>
      setTimeout(() => this.handleFirstPicture(), FIRST_FRAME_LIMIT_MS),
    );
    // A film that opens at its start sends no 'seeked' event, even if a seek has led there.
    for (const name of ['loadeddata', 'seeked']) video.addEventListener(name, () => this.handleSeeked());
    video.addEventListener('ended', () => this.handleEnded());
    video.addEventListener('error', () => this.handleError());
  }

  on(event: PlayerEvent | (string & {}), handler: Handler): void {
    this.handlers.set(event, [...(this.handlers.get(event) ?? []), handler]);
    // Pages may register for this event long after it has happened.
    if (event === 'onFirstVideo' && this.hasEmittedFirstVideo) handler();
  }

  protected emit(event: PlayerEvent, ...values: unknown[]): void {
    for (const handler of this.handlers.get(event) ?? []) handler(...values);
  }

  async setupPlayerSdk(..._configuration: unknown[]): Promise<number> {
    return 0;
  }

  /** There is one player in each engine. */
  distributePlayer(): number {
    return 1;
  }

  /** The element, for a page that shows it itself. */
  get element(): HTMLVideoElement {
    return this.video;
  }

  /** Always resolves to 0. "onPrepared" or "onError" tells whether the recording can be played. */
  async pullAndPlay(_id: unknown, parameters: PlayParameters): Promise<number> {
    const { cdn_url, cdn_url_list = [], start_pos, current_pos_interval } = parameters;
    this.addresses = [...(cdn_url ? [cdn_url] : []), ...cdn_url_list];
    this.lastErrorPosition = Number.NEGATIVE_INFINITY;
    clearInterval(this.positionTimer);
    this.positionTimer = setInterval(
      () => this.emit('onCurrentPosition', this.getCurrentPosition()),
      current_pos_interval,
    );
    this.expectFirstPicture();
    this.status = PlayerStatus.PLAYING;
    await this.open(start_pos);
    return 0;
  }

  /** From now on, the next picture counts as the first one. */
  protected expectFirstPicture(): void {
    this.isPrepared = false;
    this.hasDrawn = false;
    this.hasEmittedFirstVideo = false;
    this.followFrames();
  }

  playAgain(parameters: PlayParameters): Promise<number> {
    return this.pullAndPlay(1, parameters);
  }

  protected async open(position: number): Promise<void> {
    this.startPosition = position;
    this.feed?.close();
    this.feed = undefined;
    const [address] = this.addresses;
    if (!address) return this.fail(-1, '没有可以播放的地址');
    if (isLocalPlaylist(address)) return this.openPlaylist(address);
    // Without this, the page can't take a picture of a film whose host redirects to a content network.
    this.video.crossOrigin = isLocalPath(address) ? null : 'use-credentials';
    this.video.src = isLocalPath(address) ? toFileUrl(address) : address;
    this.video.currentTime = position;
    this.start();
  }

  private async openPlaylist(address: string): Promise<void> {
    const response = await fetch(toFileUrl(address)).catch(() => undefined);
    const segments = response?.ok ? readPlaylist(await response.text(), address) : [];
    // Meanwhile the page may have stopped, asked for another recording, or started this one twice.
    if (this.addresses[0] !== address || this.feed) return;
    if (segments.length === 0) return this.tryNextAddress(-1, 'the playlist cannot be read');
    this.feed = new SegmentFeed(this.video, segments, {
      onFailed: reason => this.tryNextAddress(-1, reason),
      onSkipped: (from, to) => this.emit('onSkipped', Math.floor(from), Math.floor(to)),
    });
    this.feed.open(Math.min(this.startPosition, this.feed.length - SEEK_END_MARGIN_SECONDS));
    this.start();
  }

  protected start(): void {
    if (this.status !== PlayerStatus.PLAYING) return;
    this.video.play().catch(error => {
      // Paused or stopped while it started: that was wanted.
      if (error.name !== 'AbortError') console.warn('player', error.message);
    });
  }

  private handleMetadata(): void {
    if (this.isPrepared) return;
    this.isPrepared = true;
    const { duration } = this.video;
    this.duration = Number.isFinite(duration) ? Math.max(1, Math.round(duration)) : 0;
    this.emit('onPrepared');
    if (this.hasDrawn) this.handleFirstPicture();
  }

  private handleSeeked(): void {
    if (!this.isSeeking || this.video.seeking) return;
    this.isSeeking = false;
    this.emit('onSeekCompleted');
  }

  private handleEnded(): void {
    this.status = PlayerStatus.PAUSED;
    this.emit('onCompleted');
  }

  protected handleError(): void {
    const { error, currentTime } = this.video;
    // The browser reports a failure of the sound, for example when headphones are unplugged, like a recording that
    // can't be read. Only the latter fails again at once and at the same place.
    const now = performance.now();
    const isRepeated =
      Math.abs(currentTime - this.lastErrorPosition) < SAME_ERROR_SECONDS &&
      now - this.lastErrorTime < SAME_ERROR_INTERVAL_MS;
    this.lastErrorPosition = currentTime;
    this.lastErrorTime = now;
    if (this.feed) {
      this.feed.recover(isRepeated);
      this.start();
    } else if (this.isPrepared && !isRepeated && error?.code === MediaError.MEDIA_ERR_DECODE) {
      void this.open(currentTime);
    } else this.tryNextAddress(error?.code ?? -1, error?.message ?? '');
  }

  /** Goes on with the recording's next address, from the current position. */
  private tryNextAddress(code: number, reason: string): void {
    const { currentTime } = this.video;
    this.addresses.shift();
    if (this.addresses.length > 0) void this.open(currentTime);
    else this.fail(code, reason);
  }

  protected fail(code: number, reason: string): void {
    clearInterval(this.positionTimer);
    this.status = PlayerStatus.IDLE;
    this.feed?.close();
    this.video.pause();
    this.emit('onError', code, reason);
  }

  private followFrames(): void {
    this.video.cancelVideoFrameCallback(this.frameCallbackId);
    this.frameCallbackId = this.video.requestVideoFrameCallback(() => {
      this.handleFirstPicture();
      // Without renderers the first frame is enough. Callbacks for every frame cost time, even if they do nothing.
      if (this.renderers.length === 0) return;
      void this.draw()
        .catch(error => console.error('player', error))
        .then(() => this.followFrames());
    });
  }

  private handleFirstPicture(): void {
    this.hasDrawn = true;
    if (this.hasEmittedFirstVideo || !this.isPrepared || this.status === PlayerStatus.IDLE) return;
    this.hasEmittedFirstVideo = true;
    this.emit('onFirstVideo');
  }

  private async draw(): Promise<void> {
    const { bytes, width, height } = await this.frames.copy();
    const ySize = width * height;
    for (const renderer of this.renderers) {
      renderer.fill(width, height, bytes, ySize, (bytes.length - ySize) / 2);
      renderer.render();
    }
  }

  pause(_id?: unknown): void {
    if (this.status === PlayerStatus.PLAYING) this.status = PlayerStatus.PAUSED;
    this.video.pause();
  }
  resume(_id?: unknown): void {
    if (this.status === PlayerStatus.PAUSED) this.status = PlayerStatus.PLAYING;
    this.start();
  }
  stop(_id?: unknown): void {
    clearInterval(this.positionTimer);
    this.video.cancelVideoFrameCallback(this.frameCallbackId);
    this.addresses = [];
    this.status = PlayerStatus.IDLE;
    this.feed?.close();
    this.feed = undefined;
    this.video.removeAttribute('src');
    this.video.load();
  }
  destroy(_id?: unknown): void {
    this.stop();
    this.handlers.clear();
  }
  cleanupPlayerSdk(): void {
    this.destroy();
  }

  mute(_id: unknown, isMuted: boolean): void {
    this.video.muted = isMuted;
  }
  seekTo(_id: unknown, position: number): void {
    this.isSeeking = true;
    this.startPosition = position;
    this.feed?.retryUnreadable();
    // The browser doesn't know the length while it opens the film, also after a failure.
    const length = this.video.duration || Number.POSITIVE_INFINITY;
    this.video.currentTime = Math.max(0, Math.min(position, length - SEEK_END_MARGIN_SECONDS));
  }
  setPlaySpeed(_id: unknown, speed: number): void {
    // The browser goes back to the default with every new source.
    this.video.defaultPlaybackRate = speed;
    this.video.playbackRate = speed;
  }
  /** 0 to 100. */
  setVol(_id: unknown, volume: number): void {
    this.video.volume = Math.min(100, Math.max(0, volume)) / 100;
  }

  /** 0 while it isn't known, and for streams without an end. */
  getDuration(_id?: unknown): number {
    return this.duration;
  }
  /** Equals the length only at the end, because pages then take the lesson for finished. */
  getCurrentPosition(): number {
    const { currentTime, ended } = this.video;
    if (ended) return this.duration;
    return Math.floor(this.duration ? Math.min(currentTime, this.duration - 1) : currentTime);
  }
  getStatus(_id?: unknown): number {
    return this.status;
  }
  getVideoWidth(): number {
    return this.video.videoWidth;
  }
  getVideoHeight(): number {
    return this.video.videoHeight;
  }
  /** For players that draw in a window below the page. Here the page draws, so there is nothing to move. */
  changeWindowSize(_place: object): void {}

  getLocalStreamStatistics(): { totalVideoFrames: number; droppedVideoFrames: number } {
    return this.getPlayerStatistics();
  }
  getPlayerStatistics(_id?: unknown): { totalVideoFrames: number; droppedVideoFrames: number } {
    const { totalVideoFrames, droppedVideoFrames } = this.video.getVideoPlaybackQuality();
    return { totalVideoFrames, droppedVideoFrames };
  }
}
