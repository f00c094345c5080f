/** Plays a lesson of former years: one room after the other, each from the second at which the student left it. */
import { reactive } from 'vue';
import type { Events } from '../../../src/vocabulary/emitter';
import type { PlaybackDownloadItem } from '../../downloads/lessons';
import { getLocalItem, setLocalItem } from '../../downloads/stored-lists';
import type { PlaybackEvents } from '../page-bus';
import type { PlayerEvents, PlayerOptions, PpapiRecordPlayer } from '../recorded-player';
import { BEGINNING_SECONDS, PlayProgress } from './play-progress';
import { getOffLinePlaybackInfo, type Room } from './rooms';

/** Parameters of the page's address. */
export interface LessonAddress {
  lessonId: string;
  /** The recording's place: a web address, or a path. */
  lessonVideo: string;
  liveRoomId: string | null;
  /** Seconds. */
  signtime: string | null;
}

export interface VodPlayerDependencies {
  player: PpapiRecordPlayer;
  bus: Pick<Events<PlaybackEvents>, 'emit'>;
  address: LessonAddress;
  /** The lesson that was opened. */
  record: Partial<PlaybackDownloadItem>;
  onPictureSaved(): void;
  /** Seconds. */
  onSkipped(from: number, to: number): void;
}

export const SPEEDS = ['2.0X', '1.5X', '1.0X', '0.8X'] as const;
export type Speed = (typeof SPEEDS)[number];

const VOLUME_KEY = 'VOLUM_SIZE';
/** A player that stops earlier than this before the end has not finished. */
const NEAR_END_SECONDS = 3;
const BETWEEN_REFRESHES_MS = 500;

const readStoredVolume = () => {
  const volume = Number.parseInt(localStorage.getItem(VOLUME_KEY) ?? '', 10);
  return Number.isNaN(volume) ? 100 : Math.min(100, Math.max(0, volume));
};

export class VodPlayerPage {
  readonly state = reactive({
    isLoading: true,
    isPlay: false,
    /** The player has ended, or failed temporarily: playing then restarts it. */
    isPlayerStop: false,
    isShowStopToast: false,
    isShowReloadVideo: false,
    failedDesc: '',
    /** Empty when trying again can't help. */
    failedBtn: '',
    /** Whether the lesson's questions appear. After a network failure they don't. */
    isShowExercise: true,
    playbackInfo: [] as Room[],
    liveRoomId: 0,
    /** Seconds; 0 until the first recording is open. */
    maxDuration: 0,
    /** What the page shows, also while the player is still on its way there. */
    currentPlayTime: 0,
    /** 0 to 100. */
    volume: readStoredVolume(),
    curSpeed: '1.0X' as Speed,
  });
  private readonly progress: PlayProgress;
  private readonly lastRoomKey: string;
  /** The last second that the player has reported; undefined until it reports one of this recording. */
  private reportedSecond: number | undefined;
  /** False while a room's recording opens for the first time: `maxDuration` is 0 then, or another room's. */
  private isLengthKnown = false;
  private lastRefreshTime = Number.NEGATIVE_INFINITY;

  constructor(private readonly dependencies: VodPlayerDependencies) {
    const { lessonId } = dependencies.address;
    this.progress = new PlayProgress(lessonId, dependencies.record.uid);
    this.lastRoomKey = `${lessonId}last`;
  }

  /** `layout` says which elements show the picture. */
  init(layout: Pick<PlayerOptions, 'type' | 'streamEl' | 'headEl'>): void {
    const { record, address, player } = this.dependencies;
    player.createPlayer({ ...layout, events: this.events });
    // Without a lesson there is nothing to wait for.
    if (Object.keys(record).length === 0) {
      this.showFailure(false);
      return;
    }
    const preferredIds = [address.liveRoomId, getLocalItem('last_live_room_id_list')[this.lastRoomKey]];
    const { rooms, firstRoom } = getOffLinePlaybackInfo(record, preferredIds);
    this.state.playbackInfo = rooms;
    this.gotoRoom(firstRoom);
  }

  gotoRoom({ liveRoomId }: Room): void {
    this.state.liveRoomId = liveRoomId;
    this.isLengthKnown = false;
    // Applies to every room of the lesson, also to those that follow the first.
    const signtime = Number(this.dependencies.address.signtime);
    const lastSecond = this.progress.lastSecondOf(liveRoomId);
    this.restart(signtime > BEGINNING_SECONDS ? signtime : lastSecond);
  }

  /** The player begins anew, and knows nothing of volume and speed then. */
  private restart(second: number): void {
    const { state } = this;
    const { player } = this.dependencies;
    const room = state.playbackInfo.find(({ liveRoomId }) => liveRoomId === state.liveRoomId);
    Object.assign(state, { isLoading: true, isShowStopToast: false, isShowReloadVideo: false });
    state.currentPlayTime = Math.trunc(second);
    this.reportedSecond = undefined;
    player.reStart({ url: room?.path ?? '', pos: state.currentPlayTime, urlList: '[]' });
    player.setVolum(state.volume);
    if (state.curSpeed !== '1.0X') player.setPlaySpeed(state.curSpeed);
  }

  private saveLastRoom(liveRoomId: number): void {
    const lastRoomIds = getLocalItem('last_live_room_id_list');
    setLocalItem('last_live_room_id_list', { ...lastRoomIds, [this.lastRoomKey]: liveRoomId });
  }

  playVideo(): void {
    const { state } = this;
    state.isPlay = !state.isPlay;
    if (state.isPlayerStop) this.restart(state.isShowStopToast ? 0 : state.currentPlayTime);
    else this.resumeOrPause();
  }

  /** Does nothing after the end or a failure, where the player would start from the beginning. */
  resumeOrPause(isPlay = this.state.isPlay): void {
    if (this.state.isPlayerStop) return;
    this.state.isPlay = isPlay;
    if (isPlay) this.dependencies.player.play();
    else {
      this.state.isLoading = false;
      this.dependencies.player.pause();
    }
  }

  /** Until the length is known, a place on the progress bar means nothing. */
  goTo(second: number): void {
    const { state, isLengthKnown } = this;
    if (state.isPlayerStop) this.restart(isLengthKnown ? second : state.currentPlayTime);
    else if (isLengthKnown) {
      state.currentPlayTime = second;
      this.dependencies.player.seek(second);
    }
  }

  /** Steps add up, also beyond the ends, until the player reports its position. */
  keyboardSeek(step: number): void {
    if (!this.isLengthKnown) return;
    const { state } = this;
    const { player } = this.dependencies;
    state.currentPlayTime += step;
    const second = Math.min(state.maxDuration, Math.max(0, state.currentPlayTime));
    player.seek(second);
    // At the end the player has paused, below the closing picture.
    if (state.isShowStopToast && second < state.maxDuration) player.play();
  }

  setVolume(volume: number): void {
    this.state.volume = volume;
    this.dependencies.player.setVolum(volume);
    localStorage.setItem(VOLUME_KEY, String(volume));
  }

  setCurrentSpeed(speed: Speed): void {
    this.state.curSpeed = speed;
    this.dependencies.player.setPlaySpeed(speed);
  }

  reloadVideo(): void {
    const now = performance.now();
    if (now - this.lastRefreshTime < BETWEEN_REFRESHES_MS) return;
    this.lastRefreshTime = now;
    this.state.curSpeed = '1.0X';
    this.restart(this.reportedSecond ?? this.state.currentPlayTime);
  }

  private readonly events: PlayerEvents = {
    playStart: () => {
      Object.assign(this.state, {
        ...{ isLoading: false, isPlay: true, isPlayerStop: false },
        ...{ isShowExercise: true, isShowStopToast: false, isShowReloadVideo: false },
      });
      this.saveLastRoom(this.state.liveRoomId);
    },
    getMaxDulation: seconds => {
      this.state.maxDuration = seconds;
      this.isLengthKnown = true;
    },
    timeUpdate: second => {
      const { state } = this;
      state.currentPlayTime = second;
      this.reportedSecond = second;
      this.dependencies.bus.emit('update_chat_record', second);
      this.progress.save(state.liveRoomId, second, state.maxDuration);
    },
    buffering: () => {
      this.state.isLoading = true;
    },
    playStop: () => this.finishRoom(),
    skipped: (from, to) => this.dependencies.onSkipped(from, to),
    networkError: () => {
      const failedDesc = this.isOnline ? '视频播放失败，请刷新重试' : '系统出现异常，请刷新重试';
      Object.assign(this.state, { failedDesc, failedBtn: '刷新', isShowReloadVideo: true });
      Object.assign(this.state, { isPlayerStop: true, isShowExercise: false });
    },
    abnormalHandler: ({ code }, failure) => {
      if (failure === false ? code !== 0 : code === failure) this.showFailure(this.isOnline);
    },
    getPicData: () => this.dependencies.onPictureSaved(),
    // Pages that mark moments read it.
    getUtcTime: seconds => localStorage.setItem('signTime', String(seconds)),
  };

  private get isOnline(): boolean {
    return this.dependencies.address.lessonVideo.startsWith('http');
  }

  /** Trying again is no use with a damaged file, but a server may have recovered. */
  private showFailure(canTryAgain: boolean): void {
    const [failedDesc, failedBtn] = canTryAgain
      ? ['视频播放失败，请刷新重试', '刷新']
      : ['该文件被损坏，请删除该文件并重新缓存', ''];
    Object.assign(this.state, { failedDesc, failedBtn, isShowReloadVideo: true, isPlayerStop: canTryAgain });
  }

  private finishRoom(): void {
    const { state } = this;
    if (state.maxDuration - (this.reportedSecond ?? state.maxDuration) > NEAR_END_SECONDS) return;
    this.progress.finish(state.liveRoomId);
    const { playbackInfo: rooms, liveRoomId } = state;
    const { rank } = rooms.find(room => room.liveRoomId === liveRoomId) ?? {};
    const nextRoom = rank && rooms.find(room => room.rank === rank + 1);
    if (nextRoom) return void this.gotoRoom(nextRoom);
    Object.assign(state, { isShowStopToast: true, isPlayerStop: true, isPlay: false, isLoading: false });
    // The next time, the lesson begins with the lecturer again. Not every page has buttons for the other rooms.
    this.saveLastRoom(0);
  }
}
