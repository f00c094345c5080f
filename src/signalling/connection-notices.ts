import { type Clock, Timer } from './clock';

/** A connection may be lost for so long before the student is told. Most are back by then. */
const NOTIFY_AFTER_MS = 10_000;
/** A notice is repeated, because pages show it for some seconds only. */
const REPEAT_AFTER_MS = 15_000;

const LOST_TEXT = '和教室的连接断开了，正在重新连接…';
const BACK_TEXT = '和教室重新连上了';
const EXPIRED_TEXT = '和教室的连接失效了，请离开教室再进来一次';

/** Tells the student why the lesson stands still, as long as it does. */
export class ConnectionNotices {
  private readonly timer: Timer;
  private hasNotified = false;

  constructor(
    clock: Pick<Clock, 'after'>,
    private readonly notify: (text: string) => void,
  ) {
    this.timer = new Timer(clock);
  }

  onLost(): void {
    if (!this.timer.isRunning) this.timer.start(NOTIFY_AFTER_MS, () => this.notifyRepeatedly(LOST_TEXT));
  }

  onAlive(): void {
    this.timer.stop();
    if (this.hasNotified) this.notify(BACK_TEXT);
    this.hasNotified = false;
  }

  onExpired(): void {
    this.notifyRepeatedly(EXPIRED_TEXT);
  }

  stop(): void {
    this.timer.stop();
    this.hasNotified = false;
  }

  private notifyRepeatedly(text: string): void {
    this.hasNotified = true;
    this.timer.start(REPEAT_AFTER_MS, () => this.notifyRepeatedly(text));
    this.notify(text);
  }
}
