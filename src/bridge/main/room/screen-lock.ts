import { power } from '../../../shell';
import type { Unsubscribe } from '../../../shell/types';

/**
 * Calls `listener` with true when the screen is locked or the computer sleeps, and with false when the student can be
 * back. A computer that wakes up because its lid is opened may still be locked. The student is back only when it is
 * unlocked.
 */
export function followLock(listener: (isLocked: boolean) => void): Unsubscribe {
  let isScreenLocked = false;
  const tell = (isLocked: boolean) => {
    console.log(isLocked ? '系统锁屏' : '系统锁屏-恢复');
    listener(isLocked);
  };
  const lock = (isLocked: boolean) => () => {
    isScreenLocked = isLocked;
    tell(isLocked);
  };
  const stops = [
    power.on('lock-screen', lock(true)),
    power.on('suspend', () => tell(true)),
    power.on('unlock-screen', lock(false)),
    power.on('resume', () => isScreenLocked || tell(false)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
