/** Two ways to the same file operations: channels of isolated pages, the event bus of the others. */
import { FileManagerLog } from '../../base/log/logger';
import { isServicePage, isTrusted, logRefusal } from '../../network/trusted-senders';
import type { Messages } from '../../shell/types';
import { FILE_METHOD, IpcFileManagerChannel } from '../../vocabulary';
import { encryptFileManagerMethod } from '../../vocabulary/first-generation';
import { describeRequest } from '../page/describe-request';
import type { DacetClientEmitOnBackend } from './event-bus';
import { busFileOperations, type FileParams, isolatedFileOperations } from './file-operations';

interface FileManagerRequest {
  params?: FileParams;
  /** The answer is pushed instead, to a function that waits for it. */
  callback: boolean;
}

export function serveFileChannels(messages: Pick<Messages, 'handle'>): void {
  for (const method of Object.values(FILE_METHOD)) {
    const channel = encryptFileManagerMethod(method);
    messages.handle(channel, async (event, { params, callback }: FileManagerRequest) => {
      if (!isTrusted(event)) {
        logRefusal(channel, event);
        throw new Error(`nobody answers "${channel}"`);
      }
      const result = await isolatedFileOperations[method](params ?? { path: '' });
      const answer = { ...result, options: params };
      if (!callback) return answer;
      event.reply(params?.type ? `Ret${channel}_${params.type}` : channel, answer);
      return undefined;
    });
  }
}

const EVENT = IpcFileManagerChannel.FileManagerChannel;

/** Every request gets one answer, at the page that asked. */
export function serveFileBus(bus: DacetClientEmitOnBackend): void {
  bus.onMainMessage(EVENT, async (data, event) => {
    if (!isServicePage(event)) return logRefusal(EVENT, event);
    FileManagerLog.info(`IpcFileManagerMain_start_{data: ${describeRequest(data)}}`);
    const { event: method, data: request } = data as { event: string; data: { options: FileParams } };
    const { options } = request;
    event.reply(EVENT, { ...(await answerBus(method, options)), options }, {});
  });
}

async function answerBus(method: string, options: FileParams): Promise<object> {
  try {
    if (Object.hasOwn(FILE_METHOD, method)) return await busFileOperations[method as FILE_METHOD](options);
  } catch (error) {
    FileManagerLog.error(`IpcFileManagerMain_${method}_{error: ${error}}`);
  }
  return { code: 500, name: method, data: {} };
}
