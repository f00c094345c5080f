import { power } from '../../../shell';
import type { Unsubscribe } from '../../../shell/types';

/**
 * True when the screen locks or the computer sleeps, false when the student can be back: a lid that is opened wakes the
 * computer, and its screen is locked for a while yet.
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
