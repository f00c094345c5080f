import type { ClassSignal } from '../../vocabulary';
import { SignalManagerLog } from './logger';

/**
 * Logs that a signal was dropped on its way to a container. To find out why a question never opened, search the log for
 * "dropped by".
 */
export function logDroppedSignal(
  component: string,
  { sig_no, sig_uid }: Partial<ClassSignal>,
  reason: string,
): void {
  SignalManagerLog.info(`dropped by ${component}: ${reason}, sig_no=${sig_no} sig_uid=${sig_uid}`);
}
