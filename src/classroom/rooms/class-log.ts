import { inBackground } from '../../base/log/background';
import { loggerHelper } from '../../monitoring/uploads/log-archives';

/** Milliseconds to wait before the upload, so that the log has the last lines of the class. */
const DELAY = 2000;

export function uploadClassLog(): void {
  setTimeout(() => inBackground('日志上报异常: ', loggerHelper._exit()), DELAY).unref();
}
