import { power } from '../../../shell';
import type { Unsubscribe } from '../../../shell/types';

/** True when the screen locks or the computer sleeps, false when the student can be back. */
export function followLock(listener: (isLocked: boolean) => void): Unsubscribe {
  const tell = (isLocked: boolean) => () => {
    console.log(isLocked ? '系统锁屏' : '系统锁屏-恢复');
    listener(isLocked);
  };
  const stops = [
    power.on('lock-screen', tell(true)),
    power.on('suspend', tell(true)),
    power.on('unlock-screen', tell(false)),
    power.on('resume', tell(false)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
