import { logDroppedSignal } from '../base/log/dropped-signals';
import { NoteSignalLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import {
  type ClassSignal,
  NOTE_PLAY_STEP,
  NOTE_PLAY_TIME_SPACE,
  SignalPlayerIpcEvent,
  TrackSignalSourceType,
} from '../vocabulary';
import { type Clock, Timer } from './clock';
import { RecentKeys } from './recent-keys';
import type { SignalWindow } from './signal-window';

/** If a reported time differs by more than this from the last one, the clock has been set. */
const CLOCK_JUMP_MS = 5000;

const keyOf = ({ time_produce, sig_uid, sig_id }: ClassSignal) => `${time_produce}_${sig_uid || sig_id}`;
/** A signal that doesn't say when it was made belongs to no moment of the video, and goes at once. */
const timeOf = ({ time_produce }: ClassSignal) => Number(time_produce) || 0;

/**
 * Holds the notes of a class until the teacher's video, which reaches the student later than they do, has come to the
 * moment at which they were made.
 */
export class NOTESignalPlayer {
  private readonly heldSignals = new Map<string, ClassSignal>();
  private readonly sendCache = new RecentKeys();
  private mediaNowTime = 0;
  /** The video's position at the last step, update or seek. The page's next update releases the notes from there on. */
  private ct = 0;
  private cacheSyncCreateTime = 0;
  private isRunning = false;
  private readonly timer: Timer;
  private readonly stopListening: () => void;

  constructor(
    window: SignalWindow,
    clock: Pick<Clock, 'after'>,
    private readonly onSignals: (signals: ClassSignal[]) => void,
  ) {
    this.timer = new Timer(clock);
    this.stopListening = window.onMainMessage((name, data) => this.onMessage(name, data));
  }

  /** Starts to release signals. Those that came earlier have been held until now. */
  init(): void {
    NoteSignalLog.info('init noteSignalPlayer');
    this.isRunning = true;
    this.step();
  }

  handleSignals(signals: ClassSignal[]): void {
    for (const signal of signals) {
      if ((signal.data as unknown) === '') logDroppedSignal('NOTESignalPlayer', signal, 'nothing to play');
      else if (this.sendCache.add(keyOf(signal))) this.heldSignals.set(keyOf(signal), signal);
      else logDroppedSignal('NOTESignalPlayer', signal, 'repeated');
    }
    const isLate = signals.some(signal => timeOf(signal) < this.mediaNowTime);
    if (this.isRunning && isLate)
      this.releaseSignals({ until: this.mediaNowTime, smt: TrackSignalSourceType.LOCAL_SIGNALS });
  }

  stop(): void {
    this.isRunning = false;
    this.timer.stop();
    this.stopListening();
    for (const signal of this.heldSignals.values())
      logDroppedSignal('NOTESignalPlayer', signal, 'its moment never came');
    this.heldSignals.clear();
  }

  private step(): void {
    this.ct = this.mediaNowTime;
    this.releaseSignals({ until: this.ct + NOTE_PLAY_TIME_SPACE, smt: TrackSignalSourceType.LOCAL_SIGNALS });
    this.timer.start(NOTE_PLAY_STEP, () => this.step());
  }

  /** All that are due go together, in the order in which they came. */
  private releaseSignals({ from = 0, until, smt }: { from?: number; until: number; smt?: number }): void {
    const dueSignals = [...this.heldSignals.values()].filter(
      signal => timeOf(signal) >= from && timeOf(signal) < until,
    );
    if (dueSignals.length === 0) return;
    for (const signal of dueSignals) this.heldSignals.delete(keyOf(signal));
    this.onSignals(
      dueSignals.map(signal => ({ ...signal, ...(smt && { smt }), sig_no: Number(signal.sig_no) })),
    );
  }

  private onMessage(name: string, data: unknown): void {
    if (name === SignalPlayerIpcEvent.SYNC_MEDIA_TIMESTAMP) this.syncMediaTime(data);
    const time = Number(data);
    if (Number.isNaN(time)) return;
    if (name === SignalPlayerIpcEvent.UPDATE) {
      this.releaseSignals({ from: this.ct, until: time });
      this.ct = time;
    } else if (name === SignalPlayerIpcEvent.SEEK) {
      this.ct = time;
    }
  }

  /**
   * Takes the video's time from a page's report. Several pages of a room report it, so a report that is a little older
   * than the last is ignored. One that is much older counts, because it shows that the clock was set back.
   */
  private syncMediaTime(report: unknown): void {
    const { timeStamp, createTime } = isObject(report) ? report : {};
    const time = Number(timeStamp);
    const createdAt = Number(createTime);
    if (Number.isNaN(time) || Number.isNaN(createdAt)) return;
    if (createdAt < this.cacheSyncCreateTime && this.cacheSyncCreateTime - createdAt < CLOCK_JUMP_MS) {
      NoteSignalLog.info('存在一个旧的同步时间调用');
      return;
    }
    this.cacheSyncCreateTime = createdAt;
    if (Math.abs(time - this.mediaNowTime) > CLOCK_JUMP_MS) NoteSignalLog.info('当前时间突然增大', time);
    this.mediaNowTime = time;
  }
}
