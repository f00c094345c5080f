import { Events, type Unsubscribe } from '../../../vocabulary/emitter';
import type { Power, PowerEvents } from '../../types';
import {
  followPowerEvents,
  getLastInputInfo,
  getTickCount,
  isScreenLocked,
  setThreadExecutionState,
  tryOrWarn,
} from './native';

/** Loading koffi takes a tenth of a second, which would delay the start of the client. */
const START_DELAY_MS = 10_000;
const LOCK_CHECK_INTERVAL_MS = 2000;

/** Watches the system only once there is a listener, as `ShellPower` does elsewhere. */
export class WindowsPower extends Events<PowerEvents> implements Power {
  private isWatchScheduled = false;

  override on<K extends keyof PowerEvents>(
    event: K,
    listener: (...args: PowerEvents[K]) => void,
  ): Unsubscribe {
    if (!this.isWatchScheduled) setTimeout(() => tryOrWarn(() => this.watch()), START_DELAY_MS).unref();
    this.isWatchScheduled = true;
    return super.on(event, listener);
  }

  async getIdleSeconds(): Promise<number> {
    return tryOrWarn(readIdleSeconds) ?? 0;
  }

  private watch(): void {
    const [SUSPEND, RESUME] = [4, 18];
    followPowerEvents(eventCode => {
      if (eventCode === SUSPEND) this.emit('suspend');
      if (eventCode === RESUME) this.emit('resume');
    });
    // Windows reports a lock only to programs that have windows.
    let wasLocked = isScreenLocked();
    setInterval(() => {
      const isLocked = isScreenLocked();
      if (isLocked !== wasLocked) this.emit(isLocked ? 'lock-screen' : 'unlock-screen');
      wasLocked = isLocked;
    }, LOCK_CHECK_INTERVAL_MS).unref();
  }
}

function readIdleSeconds(): number {
  const lastInput = { cbSize: 8, dwTime: 0 };
  getLastInputInfo(lastInput);
  // Both times are the lower 32 bits of the milliseconds since Windows started.
  return Math.floor(((getTickCount() - lastInput.dwTime) >>> 0) / 1000);
}

/** Windows forgets the state when the thread that has set it ends: here the client's main thread. */
export function keepDisplayOn(): Unsubscribe {
  const [DEFAULT_STATE, DISPLAY_ON] = [0x80000000, 0x80000003];
  tryOrWarn(() => setThreadExecutionState(DISPLAY_ON));
  return () => void tryOrWarn(() => setThreadExecutionState(DEFAULT_STATE));
}
