import type { ClassSignal } from '../../vocabulary';
import { SignalManagerLog } from './logger';

/**
 * The line that a signal leaves when it ends on its way. Whoever searches why a question never opened searches the log
 * for "dropped by".
 */
export function dropped(by: string, { sig_no, sig_uid }: Partial<ClassSignal>, why: string): void {
  SignalManagerLog.info(`dropped by ${by}: ${why}, sig_no=${sig_no} sig_uid=${sig_uid}`);
}
