import { inBackground } from '../../base/log/background';
import { loggerHelper } from '../../monitoring/uploads/log-archives';

/** By then the log has the last lines of the class. */
const UPLOAD_DELAY_MS = 2000;

export function uploadClassLog(): void {
  setTimeout(() => inBackground('日志上报异常: ', loggerHelper._exit()), UPLOAD_DELAY_MS).unref();
}
