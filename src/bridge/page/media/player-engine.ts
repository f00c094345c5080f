/** Plays recordings with the browser's own player, under the calls and events that pages know. Times are milliseconds. */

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
  current_pos_interval: number;
  [more: string]: unknown;
}

export const PlayerStatus = { IDLE: 0, PLAYING: 3, PAUSED: 4 } as const;

type PlayerEvent =
  | 'onPrepared'
  | 'onError'
  | 'onInterrupted'
  | 'onSeekCompleted'
  | 'onFirstVideo'
  | 'onCurrentPosition'
  | 'onCompleted';
type Handler = (...args: unknown[]) => void;

const inMs = (seconds: number) => (Number.isFinite(seconds) ? Math.round(seconds * 1000) : 0);

export class PlayerEngine {
  private readonly renderers: readonly FrameRenderer[];
  private readonly handlers = new Map<string, Handler[]>();
  private readonly video = document.createElement('video');
  private places: string[] = [];
  private hasShown = false;
  /** The browser's number for the frame that is waited for. */
  private nextFrame = 0;
  private positionTimer: ReturnType<typeof setInterval> | undefined;

  constructor({ renderpool = [] }: { renderpool?: readonly FrameRenderer[]; useD3D?: boolean } = {}) {
    this.renderers = renderpool;
    const { video } = this;
    video.addEventListener('loadedmetadata', () => this.tell('onPrepared'));
    video.addEventListener('seeked', () => this.tell('onSeekCompleted'));
    video.addEventListener('ended', () => this.tell('onCompleted'));
    video.addEventListener('error', () => this.tryNextPlace());
  }

  on(event: PlayerEvent | (string & {}), handler: Handler): void {
    this.handlers.set(event, [...(this.handlers.get(event) ?? []), handler]);
  }

  private tell(event: PlayerEvent, ...values: unknown[]): void {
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

  /** Answers at once; "onPrepared" or "onError" tells how it went. */
  async pullAndPlay(_id: unknown, parameters: PlayParameters): Promise<number> {
    const { cdn_url, cdn_url_list = [], start_pos, current_pos_interval } = parameters;
    this.places = [...(cdn_url ? [cdn_url] : []), ...cdn_url_list];
    this.hasShown = false;
    clearInterval(this.positionTimer);
    this.positionTimer = setInterval(
      () => this.tell('onCurrentPosition', this.getCurrentPosition()),
      current_pos_interval,
    );
    this.followFrames();
    this.open(start_pos);
    return 0;
  }

  playAgain(parameters: PlayParameters): Promise<number> {
    return this.pullAndPlay(1, parameters);
  }

  private open(position: number): void {
    const [place] = this.places;
    if (!place) {
      this.fail(-1, '没有可以播放的地址');
      return;
    }
    this.video.src = /^([a-z]:)?[\\/]/i.test(place) ? fileAddress(place) : place;
    this.video.currentTime = position / 1000;
    this.resume();
  }

  /** A place that breaks off half-way is followed by the next one from there. */
  private tryNextPlace(): void {
    const { error } = this.video;
    const position = this.getCurrentPosition();
    this.places.shift();
    if (this.places.length > 0) this.open(position);
    else this.fail(error?.code ?? -1, error?.message ?? '');
  }

  private fail(code: number, reason: string): void {
    clearInterval(this.positionTimer);
    this.tell('onError', code, reason);
  }

  private followFrames(): void {
    this.video.cancelVideoFrameCallback(this.nextFrame);
    this.nextFrame = this.video.requestVideoFrameCallback(() => {
      if (!this.hasShown) this.tell('onFirstVideo');
      this.hasShown = true;
      void this.draw()
        .catch(error => console.error('player', error))
        .then(() => this.followFrames());
    });
  }

  private async draw(): Promise<void> {
    if (this.renderers.length === 0) return;
    const { planes, width, height } = await planesOf(this.video);
    const ySize = width * height;
    for (const renderer of this.renderers) {
      renderer.fill(width, height, planes, ySize, ySize / 4);
      renderer.render();
    }
  }

  pause(): void {
    this.video.pause();
  }
  resume(): void {
    this.video.play().catch(error => {
      // Whoever pauses or stops a player that is still starting has been heard.
      if (error.name !== 'AbortError') console.warn('player', error.message);
    });
  }
  stop(): void {
    clearInterval(this.positionTimer);
    this.video.cancelVideoFrameCallback(this.nextFrame);
    this.places = [];
    this.video.removeAttribute('src');
    this.video.load();
  }
  destroy(): void {
    this.stop();
    this.handlers.clear();
  }
  cleanupPlayerSdk(): void {
    this.destroy();
  }

  mute(_id: unknown, on: boolean): void {
    this.video.muted = on;
  }
  seekTo(_id: unknown, position: number): void {
    this.video.currentTime = position / 1000;
  }
  setPlaySpeed(_id: unknown, speed: number): void {
    this.video.playbackRate = speed;
  }
  /** 0 to 100. */
  setVol(_id: unknown, volume: number): void {
    this.video.volume = Math.min(100, Math.max(0, volume)) / 100;
  }

  getDuration(): number {
    return inMs(this.video.duration);
  }
  getCurrentPosition(): number {
    return inMs(this.video.currentTime);
  }
  getStatus(): number {
    const { currentSrc, error, paused } = this.video;
    if (!currentSrc || error || !this.video.hasAttribute('src')) return PlayerStatus.IDLE;
    return paused ? PlayerStatus.PAUSED : PlayerStatus.PLAYING;
  }
  getVideoWidth(): number {
    return this.video.videoWidth;
  }
  getVideoHeight(): number {
    return this.video.videoHeight;
  }
  getPlayerStatistics(): { totalVideoFrames: number; droppedVideoFrames: number } {
    const { totalVideoFrames, droppedVideoFrames } = this.video.getVideoPlaybackQuality();
    return { totalVideoFrames, droppedVideoFrames };
  }
}

/** Of a path on any system. */
function fileAddress(path: string): string {
  const address = encodeURI(path.replaceAll('\\', '/').replace(/^\//, ''));
  return `file:///${address.replace(/[?#]/g, encodeURIComponent)}`;
}

/** The picture as its brightness, followed by two planes of colour at half the size. */
async function planesOf(video: HTMLVideoElement) {
  const width = video.videoWidth & ~1;
  const height = video.videoHeight & ~1;
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.drawImage(video, 0, 0);
  return { width, height, planes: toPlanes(context.getImageData(0, 0, width, height).data, width, height) };
}

export function toPlanes(rgba: Uint8ClampedArray, width: number, height: number): Uint8Array {
  const size = width * height;
  const planes = new Uint8Array(size * 1.5);
  for (let at = 0; at < size; at++) {
    const [r, g, b] = [rgba[4 * at]!, rgba[4 * at + 1]!, rgba[4 * at + 2]!];
    planes[at] = 16 + 0.257 * r + 0.504 * g + 0.098 * b;
    const [x, y] = [at % width, Math.floor(at / width)];
    if (x % 2 || y % 2) continue;
    const half = (y / 2) * (width / 2) + x / 2;
    planes[size + half] = 128 - 0.148 * r - 0.291 * g + 0.439 * b;
    planes[size * 1.25 + half] = 128 + 0.439 * r - 0.368 * g - 0.071 * b;
  }
  return planes;
}
