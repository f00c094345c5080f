import { IpcLog } from '../../base/logger';
import { logCall } from './common-methods';
import type { PageCall, PageMethod } from './page-call';

/** A call that fails is logged once and not answered; the next one finds everything as before. */
export async function runMethod(name: string, method: PageMethod, call: PageCall): Promise<void> {
  try {
    logCall(name, call.args);
    await method(call);
  } catch (error) {
    const { name: kind, message, stack } = error instanceof Error ? error : new Error(String(error));
    IpcLog.error(
      `channel: ${name}发生错误，\n错误原因: ${kind},\n错误堆栈: ${stack},\n错误信息: ${message},`,
    );
  }
}
