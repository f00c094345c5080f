/** The room's one player: the client's media player under its id, for as long as there is one. */
import type { FrameRenderer } from '../../../src/bridge/page/media/player-engine';
import type { createPlayers } from '../../../src/bridge/page/media/players';
import type { OfflineRoomHost } from '../host';
import type { createCommonData } from '../lesson/common-data';
import type { D3DRenderConfig, Position } from '../picture/native-windows';

type PlayerModule = ReturnType<typeof createPlayers>;
type MediaPlayer = InstanceType<PlayerModule['QelMediaPlayer']>;

/** The lesson, and where its picture is seen: in windows that the client draws, or in this page. */
export interface LessonFilm {
  /** The playlist on this disk; empty where there is none. */
  url: string;
  uid: unknown;
  lessonId: unknown;
  appId: unknown;
  liveroomId: number;
  d3d_config?: D3DRenderConfig[];
  /** Places the player's video in this page. */
  show?(video: HTMLVideoElement): void;
  /** Where a player without a video draws: the courseware, then the teacher. */
  renderpool?: readonly FrameRenderer[];
}

export interface FrameToSave {
  path: string;
  width?: number;
  height?: number;
  flag?: boolean;
}

/** The answer of a picture that wasn't saved. */
const NOT_SAVED = '-9982';
const PLAYING = 3;
const PAUSED = 4;

interface Dependencies {
  host: OfflineRoomHost;
  lesson: Pick<ReturnType<typeof createCommonData>, 'new_tuvo_player' | 'WinStuJorn2NewPlayer'>;
  isDrawnByClient: boolean;
}

export class LessonFilmPlayer {
  private media: MediaPlayer | undefined;
  private playerId: number | undefined;
  private film: LessonFilm | undefined;
  private readonly module: PlayerModule | undefined;
  isPrepared = false;
  on: (eventName: string, handler: (...values: never[]) => void) => void = logMissingPlayer;

  constructor(private readonly dependencies: Dependencies) {
    this.module = getQelPlayerSDKVersion(dependencies);
  }

  /** Keeps an existing player, which plays the new film when it is opened next. */
  async init(film: LessonFilm): Promise<MediaPlayer | undefined> {
    this.film = film;
    log('lbp-QelPlayerSDK', film, this.dependencies.isDrawnByClient);
    if (this.media || !this.module) return this.media;
    const MediaPlayer = getMediaPlayer(this.module, this.dependencies.lesson);
    const media = new MediaPlayer({ renderpool: film.renderpool, useD3D: this.dependencies.isDrawnByClient });
    this.media = media;
    film.show?.(media.element);
    await media.setupPlayerSdk(String(film.lessonId), String(film.uid), String(film.appId));
    // The student has left the room meanwhile, which destroyed this player.
    if (this.media !== media) return undefined;
    this.playerId = media.distributePlayer();
    this.on = (eventName, handler) => media.on(eventName, handler as (...values: unknown[]) => void);
    this.on('onPrepared', () => {
      this.isPrepared = true;
    });
    return media;
  }

  get isPlaying(): boolean {
    return this.media?.getStatus() === PLAYING;
  }
  get isPause(): boolean {
    return this.media?.getStatus() === PAUSED;
  }

  /**
   * Resumes a paused film, otherwise opens it. Does nothing until `init` has ended: only then can the page listen to the
   * player, and it opens the film at once.
   */
  async play(): Promise<void> {
    const { media, playerId, film } = this;
    if (!media || !film || playerId === undefined || this.isPlaying) return;
    log('player-play', playerId, film.url);
    if (this.isPause) media.resume(playerId);
    else {
      const { liveroomId, d3d_config } = film;
      const windowOptions = this.dependencies.isDrawnByClient ? { d3d_config } : {};
      await media.prepareAndPlay(playerId, film.url, true, { liveroomId, ...windowOptions });
    }
  }

  pause(): void {
    this.media?.pause(this.playerId);
  }
  stop(): void {
    this.isPrepared = false;
    this.media?.stop(this.playerId);
  }
  mute(isMuted: boolean): unknown {
    return this.media?.mute(this.playerId, isMuted);
  }
  /** Whole seconds, as all positions. */
  seek(position: number): unknown {
    return this.media?.seekTo(this.playerId, position);
  }
  setPlaySpeed(speed: number): unknown {
    return this.media?.setPlaySpeed(this.playerId, speed);
  }
  /** 0 to 100. */
  setVol(volume: number): unknown {
    return this.media?.setVol(this.playerId, volume);
  }

  getduration = (): number => this.media?.getDuration(this.playerId) ?? 0;
  getCurrentPosition = (): number => this.media?.getCurrentPosition() ?? 0;
  getStataus = (): number | undefined => this.media?.getStatus(this.playerId);
  getPlayerStatistics = (): unknown => this.media?.getPlayerStatistics(this.playerId);
  getVideoWidth = (): number => this.media?.getVideoWidth() ?? 0;
  getVideoHeight = (): number => this.media?.getVideoHeight() ?? 0;
  getStreamStatistics = (): unknown => this.media?.getLocalStreamStatistics?.() ?? 0;

  /** Moves the client's windows to where the page now wants the pictures. */
  changeWindowSize(positions: Position | readonly Position[]): void {
    if (!this.dependencies.isDrawnByClient) return;
    const list = [positions].flat();
    log('changeWindowSize', list);
    for (const { x, y, w, h, type } of list) {
      const bounds = { render_x: x, render_y: y, render_w: w, render_h: h };
      this.media?.changeWindowSize({ ...bounds, dpi: devicePixelRatio, type });
    }
  }

  /** "0" if the picture was saved. */
  async saveVideoFrame({ path, width = 0, height = 0, flag = false }: FrameToSave): Promise<string> {
    return this.media?.saveVideoFrame({ path, width, height, flag }) ?? NOT_SAVED;
  }

  /** The SDK is what all players share. */
  destroy(shouldCleanUpSdk = false): void {
    const { media, playerId } = this;
    this.isPrepared = false;
    this.on = logMissingPlayer;
    this.playerId = undefined;
    this.media = undefined;
    if (shouldCleanUpSdk) media?.cleanupPlayerSdk();
    else media?.destroy(playerId);
  }
}

const log = (...values: unknown[]) => console.log('[Player]', ...values);
const logMissingPlayer = (...values: unknown[]): void => log('has empty on ', ...values);

function getQelPlayerSDKVersion({ host, lesson }: Dependencies): PlayerModule | undefined {
  if (lesson.new_tuvo_player && host.QELPLAYERV2) {
    console.log('[getQelPlayerSDKVersion] 使用 QELPLAYER V2 播放器]');
    return host.QELPLAYERV2;
  }
  console.log('[getQelPlayerSDKVersion] 使用 QELPLAYERV 播放器]');
  return host.QELPLAYER;
}

function getMediaPlayer(
  { QelMediaPlayer, QelMediaPlayerNew }: PlayerModule,
  { WinStuJorn2NewPlayer }: Dependencies['lesson'],
): PlayerModule['QelMediaPlayer'] {
  if (!WinStuJorn2NewPlayer) {
    console.log('[getMediaPlayer] 有灰度开关，WinStuJorn2NewPlayer 关闭，[是老播放器]');
    return QelMediaPlayer;
  }
  const prefix = '[getMediaPlayer] 有灰度开关，WinStuJorn2NewPlayer 打开，';
  console.log(
    prefix +
      (QelMediaPlayerNew ? '有 QelMediaPlayerNew，[是新播放器]' : '但没有 QelMediaPlayerNew，[是老播放器]'),
  );
  return QelMediaPlayerNew ?? QelMediaPlayer;
}
