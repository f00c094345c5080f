import { inBackground } from '../../base/log/background';
import { loggerHelper } from '../../monitoring/uploads/log-archives';

/** By then the last lines of the class are in the log. */
const DELAY = 2000;

export function uploadClassLog(): void {
  setTimeout(() => inBackground('日志上报异常: ', loggerHelper._exit()), DELAY).unref();
}
