/** Plays the lesson. Stores its position every second, so that the student can resume it even after a crash. */
import { nextTick, reactive } from 'vue';
import { debounce } from '../../kit/debounce';
import { LectureLoadState } from '../areas/load-state';
import { OfflineExecuteMethod, type OfflineRoomHost } from '../host';
import type { createCommonData } from '../lesson/common-data';
import type { PageBus } from '../page/bus';
import { formatPlayTime } from '../page/pace';
import type { LessonFilmPlayer } from '../player/room-player';

export const PlayerUbsPoint = { START_INIT: 1, START_PLAY: 2, START_RENDER: 3, SEEK_COMPLETE: 4 } as const;

const POLL_INTERVAL_MS = 1000;
const REFRESH_PAUSE_MS = 3000;
const LOW_SPEAKER_LEVEL = 10;
const SPEAKER_DEBOUNCE_MS = 1000;

/** Positions and lengths are whole seconds, and a volume goes to 100. */
type LessonPlayer = Pick<
  LessonFilmPlayer,
  | 'init'
  | 'on'
  | 'play'
  | 'pause'
  | 'seek'
  | 'setPlaySpeed'
  | 'setVol'
  | 'getduration'
  | 'getCurrentPosition'
  | 'destroy'
>;

export interface PlaybackDependencies {
  lesson: ReturnType<typeof createCommonData>;
  player: LessonPlayer;
  bus: PageBus;
  host: Pick<OfflineRoomHost, 'monitor'>;
  execute(method: keyof typeof OfflineExecuteMethod, options: object): Promise<unknown>;
  /** Returns where the player draws the film. */
  findDrawTarget(): Promise<object>;
  /** Opens the holes in the page through which the pictures below it are seen, if the client draws them. */
  showPicture(): void;
  /** The lesson's film isn't on this disk. */
  onMissing(): void;
  /** The client can't draw the film. */
  onPreviewFailed(): void;
  toast(text: string): void;
}

export class LessonPlayback {
  readonly state = reactive({
    currentSecond: 0,
    /** 0 until the player knows it. */
    maxDuration: 0,
    isPaused: false,
    /** Stays true when the lesson is played again. */
    isFinishLesson: false,
    volume: 50,
    /** Such as "1.5x"; empty until the student has chosen. */
    playSpeed: '',
    courseLoading: false,
  });
  private readonly positionKey: string;
  /** Set when the student is back at the stored position. Before that, positions aren't stored. */
  private hasResumed = false;
  /** Whether the player's position means anything. It doesn't while the film opens, and after a failure. */
  private isPositionValid = false;
  private hasLeft = false;
  /** Set while the student chooses a position: the shown one doesn't follow the player's then. */
  private isPositionHeld = false;
  /** When the lesson was paused last, and when the last seek was asked for. */
  private pausedAt = 0;
  private soughtAt = 0;
  private pollTimer: ReturnType<typeof setTimeout> | undefined;
  private speakerLevel: number | undefined;

  constructor(private readonly dependencies: PlaybackDependencies) {
    const { lesson, bus } = dependencies;
    this.positionKey = [lesson.getCourseId(), lesson.getLessonId(), lesson.getUid()].join('-');
    bus.on('INIT_PLAYER', () => this.start());
    bus.on('KEJIAN_REFRESH', () => this.refresh());
    bus.on('TEACHER_VIDEO_REFRESH', () => this.restartPlayer());
  }

  play(): void {
    if (this.hasLeft) return;
    log('开始调用播放');
    this.dependencies.player.play();
    this.followPosition();
    this.state.isPaused = false;
  }

  pause(): void {
    log('开始调用暂停');
    this.pausedAt = performance.now();
    this.dependencies.player.pause();
    this.state.isPaused = true;
    this.stopFollowing();
  }

  /** Also resumes a lesson that was paused, unless it was paused after the student had asked for the seek. */
  seek(position: number, askedAt = performance.now()): void {
    // A click can be carried out after a key press that came later.
    this.soughtAt = Math.max(this.soughtAt, askedAt);
    this.stopFollowing();
    this.dependencies.player.seek(position);
    this.setPosition(position);
  }

  setVolume(volume: number): void {
    this.state.volume = volume;
    this.dependencies.player.setVol(volume);
    log('volume:', volume);
  }

  setSpeed(playSpeed: string): void {
    this.state.playSpeed = playSpeed;
    this.dependencies.player.setPlaySpeed(this.speed);
    log('调用了播放器的倍速播放：', this.speed);
  }

  get speed(): number {
    return Number.parseFloat(this.state.playSpeed) || 1;
  }

  stopFollowing(): void {
    clearTimeout(this.pollTimer);
  }

  holdPosition(): void {
    this.isPositionHeld = true;
    this.stopFollowing();
  }

  /** To be called before the seek to the chosen position. */
  releasePosition(): void {
    this.isPositionHeld = false;
  }

  /** Runs when the student leaves the room and when its window closes; only the first call counts. */
  leave(): void {
    if (this.hasLeft) return;
    this.hasLeft = true;
    this.stopFollowing();
    if (this.hasResumed) this.saveProgress();
    log('清除播放器');
    this.dependencies.player.destroy();
  }

  private async start(): Promise<void> {
    log('初始化播放器 开始');
    this.report(PlayerUbsPoint.START_INIT);
    await nextTick();
    const { lesson, player, findDrawTarget } = this.dependencies;
    const url = await this.findPlaylistPath();
    if (!url) this.dependencies.onMissing();
    await player.init({
      url,
      uid: lesson.getUid(),
      lessonId: lesson.getLessonId(),
      appId: lesson.getAppId(),
      liveroomId: lesson.getLiveRoomId(),
      ...(await findDrawTarget()),
    });
    this.listen(player);
    await player.play();
    player.setPlaySpeed(this.speed);
    player.on('onFirstVideo', () => this.onFirstVideo());
  }

  private async findPlaylistPath(): Promise<string> {
    try {
      const path = this.dependencies.lesson.getPath();
      const playlistPath = await this.dependencies.execute(OfflineExecuteMethod.getDecodeM3U8Path, { path });
      log('getVideoUrl nowM3u8RealPath', playlistPath);
      return typeof playlistPath === 'string' ? playlistPath : '';
    } catch (error) {
      log('getVideoUrl has error', error);
      return '';
    }
  }

  private listen(player: LessonPlayer): void {
    const { bus } = this.dependencies;
    player.on('onPrepared', () => {
      this.report(PlayerUbsPoint.START_PLAY);
      this.state.maxDuration = player.getduration();
      log('Player maxDuration', this.state.maxDuration);
      bus.emit('CHANGE_PLAY_STATUS', LectureLoadState.living);
    });
    player.on('onError', (...values) => {
      this.isPositionValid = false;
      this.stopFollowing();
      this.state.isPaused = true;
      log('Player 播放失败：', ...values);
      bus.emit('CHANGE_PLAY_STATUS', LectureLoadState.loadFail);
    });
    player.on('onSkipped', (from: number, to: number) => {
      this.dependencies.toast(`${formatPlayTime(from)} 到 ${formatPlayTime(to)} 的内容损坏了，已为你跳过`);
    });
    player.on('onInterrupted', (...values) => {
      log('Player-播放中断了：', ...values);
      this.seek(this.state.currentSecond);
    });
    player.on('onSeekCompleted', () => {
      this.report(PlayerUbsPoint.SEEK_COMPLETE);
      const isPausedSince = this.state.isPaused && this.pausedAt > this.soughtAt;
      if (!isPausedSince) this.play();
    });
    const onSpeakerLevel = debounce(
      (level: number) => this.checkSpeakerLevel(level),
      SPEAKER_DEBOUNCE_MS,
      false,
    );
    player.on('OnSpkLevelChangeEvent', onSpeakerLevel);
    player.on('onPreviewFailed', () => {
      log('Player-预览异常', 'onPreviewFailed');
      this.dependencies.showPicture();
      this.dependencies.onPreviewFailed();
    });
  }

  /** Resumes the lesson at the stored position or, if the player was restarted, where it was. */
  private onFirstVideo(): void {
    this.report(PlayerUbsPoint.START_RENDER);
    this.dependencies.showPicture();
    const { player } = this.dependencies;
    player.setVol(this.state.volume);
    const position = this.hasResumed ? this.state.currentSecond : this.readStoredPosition();
    this.hasResumed = true;
    this.isPositionValid = true;
    if (position > 0) this.seek(position);
    else this.play();
  }

  /**
   * 0 if the stored position is at the lesson's end, or beyond it: the lesson may be shorter since it was downloaded
   * again.
   */
  private readStoredPosition(): number {
    const position = Number.parseInt(localStorage.getItem(this.positionKey) ?? '', 10) || 0;
    return position < this.state.maxDuration ? position : 0;
  }

  private setPosition(position: number): void {
    this.state.currentSecond = position;
    if (this.hasResumed) localStorage.setItem(this.positionKey, String(position));
  }

  private followPosition(): void {
    this.stopFollowing();
    if (this.isPositionHeld) return;
    this.pollTimer = setTimeout(() => {
      const { maxDuration, currentSecond } = this.state;
      const position = this.dependencies.player.getCurrentPosition();
      if (this.isPositionValid && position >= maxDuration) return this.rewind();
      if (this.isPositionValid && position !== currentSecond) this.setPosition(position);
      return this.followPosition();
    }, POLL_INTERVAL_MS);
  }

  /** The lesson has ended, and begins again. */
  private rewind(): void {
    log('正常播放结束，重置');
    this.state.isFinishLesson = true;
    this.pause();
    this.seek(0);
  }

  private saveProgress(): void {
    const { currentSecond, maxDuration, isFinishLesson } = this.state;
    const percent = maxDuration > 0 ? Math.min(100, Math.ceil((currentSecond * 100) / maxDuration)) : 0;
    const { lesson } = this.dependencies;
    const request = {
      uid: lesson.getUid(),
      id: lesson.getRecordId(),
      playProgress: isFinishLesson ? 100 : percent,
    };
    log('ExitClassRoom saveOfflinePlayProgress', JSON.stringify(request));
    this.dependencies
      .execute(OfflineExecuteMethod.saveOfflinePlayProgress, request)
      .catch(error => console.error('[CourseProgress]', error));
  }

  /** A moment's pause, for a video that has frozen. */
  private refresh(): void {
    log('刷新课件');
    const { bus } = this.dependencies;
    bus.emit('CHANGE_PLAY_STATUS', LectureLoadState.loadCourseware);
    this.state.courseLoading = true;
    this.pause();
    setTimeout(() => {
      this.state.courseLoading = false;
      this.play();
      bus.emit('CHANGE_PLAY_STATUS', LectureLoadState.living);
    }, REFRESH_PAUSE_MS);
  }

  private async restartPlayer(): Promise<void> {
    log('监听到刷新老师视频');
    this.isPositionValid = false;
    this.stopFollowing();
    await this.dependencies.player.destroy(true);
    log('重新加载player实例');
    await this.start();
  }

  private checkSpeakerLevel(level: number): void {
    log('[volume] 扬声器', level);
    if (level < LOW_SPEAKER_LEVEL && level !== this.speakerLevel)
      this.dependencies.toast('音量过低，调大一点吧！');
    this.speakerLevel = level;
  }

  private report(point: number): void {
    void this.dependencies.host.monitor?.nodePlayerUbs?.({ target: point });
  }
}

const log = (...values: unknown[]) => console.log('[CourseProgress]', ...values);
