import { inBackground } from '../../base/log/background';
import { loggerHelper } from '../../monitoring/uploads/log-archives';

/** The class's last lines are in the log by then. Milliseconds. */
const DELAY = 2000;

export function uploadClassLog(): void {
  setTimeout(() => inBackground('日志上报异常: ', loggerHelper._exit()), DELAY).unref();
}
