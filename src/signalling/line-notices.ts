import { type Clock, Timer } from './clock';

/** A connection may be lost for so long before the student is told. Most are back by then. */
const TELL_AFTER_MS = 10_000;
/** Milliseconds after which a notice is repeated, because pages show it for some seconds only. */
const AGAIN = 15_000;

const LOST = '和教室的连接断开了，正在重新连接…';
const BACK = '和教室重新连上了';
const EXPIRED = '和教室的连接失效了，请离开教室再进来一次';

/** Tells the student why the lesson stands still, as long as it does. */
export class LineNotices {
  private readonly timer: Timer;
  private isTold = false;

  constructor(
    clock: Pick<Clock, 'after'>,
    private readonly tell: (text: string) => void,
  ) {
    this.timer = new Timer(clock);
  }

  lost(): void {
    if (!this.timer.isRunning) this.timer.start(TELL_AFTER_MS, () => this.repeat(LOST));
  }

  alive(): void {
    this.timer.stop();
    if (this.isTold) this.tell(BACK);
    this.isTold = false;
  }

  expired(): void {
    this.repeat(EXPIRED);
  }

  stop(): void {
    this.timer.stop();
    this.isTold = false;
  }

  private repeat(text: string): void {
    this.isTold = true;
    this.timer.start(AGAIN, () => this.repeat(text));
    this.tell(text);
  }
}
