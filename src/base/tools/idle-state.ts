import { power } from '../../shell';
import { APPInitLog } from '../log/logger';

/** Whether the machine sleeps or is locked and nobody has touched it for a while. */
export class IdleStateCheck {
  isIdle = false;

  constructor(private readonly machine = power) {}

  /** Follows the machine's sleep and lock from now on. */
  _bootstrap(): void {
    const createIdleSetter = (isIdle: boolean, line: string) => () => {
      console.log(line);
      this.isIdle = isIdle;
    };
    this.machine.on('suspend', createIdleSetter(true, '系统休眠'));
    this.machine.on('lock-screen', createIdleSetter(true, '屏幕锁定'));
    this.machine.on('resume', createIdleSetter(false, '系统唤醒'));
    this.machine.on('unlock-screen', createIdleSetter(false, '屏幕解锁'));
  }

  /** `t`: whole minutes. False also when the check fails. */
  async checkIdleState(t: unknown = 30): Promise<boolean> {
    try {
      const isIdleLongEnough =
        (await this.machine.getIdleSeconds()) > requireWholeMinutes(t) * 60 && this.isIdle;
      APPInitLog.log('checkIdleState', t, isIdleLongEnough);
      return isIdleLongEnough;
    } catch (error) {
      APPInitLog.error('checkIdleState error', error);
      return false;
    }
  }
}

function requireWholeMinutes(t: unknown): number {
  if (typeof t === 'number' && Number.isInteger(t) && t > 0) return t;
  throw new Error(`参数 t 必须是大于 0 的整数，当前值: ${t} (类型: ${typeof t})`);
}

export const idleStateCheck = new IdleStateCheck();
