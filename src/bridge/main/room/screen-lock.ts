import { power } from '../../../shell';
import type { Unsubscribe } from '../../../shell/types';

/**
 * Calls `listener` with true when the screen is locked or the computer sleeps, and with false when the student can be
 * back. A computer that wakes up because its lid is opened may still be locked. The student is back only when it is
 * unlocked.
 */
export function followLock(listener: (isLocked: boolean) => void): Unsubscribe {
  let isScreenLocked = false;
  const notify = (isLocked: boolean) => {
    console.log(isLocked ? '系统锁屏' : '系统锁屏-恢复');
    listener(isLocked);
  };
  const setLocked = (isLocked: boolean) => () => {
    isScreenLocked = isLocked;
    notify(isLocked);
  };
  const unsubscribes = [
    power.on('lock-screen', setLocked(true)),
    power.on('suspend', () => notify(true)),
    power.on('unlock-screen', setLocked(false)),
    power.on('resume', () => isScreenLocked || notify(false)),
  ];
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe();
  };
}
