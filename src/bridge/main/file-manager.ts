/** Two ways to the same file operations: channels of isolated pages, the event bus of the others. */
import { FileManagerLog } from '../../base/log/logger';
import { mayCall } from '../../network/rights';
import { serve } from '../../network/serve-channels';
import type { MessageEvent, Messages } from '../../shell/types';
import { BusEvent, FILE_METHOD } from '../../vocabulary';
import { prefixed } from '../../vocabulary/contracts/channel';
import {
  busFileMethods,
  type FileManagerRequest,
  type FileParams,
  fileManagerRequests,
} from '../../vocabulary/contracts/first-generation';
import { encryptFileManagerMethod } from '../../vocabulary/first-generation';
import { tableOf } from '../../vocabulary/table';
import { describeRequest } from '../page/describe-request';
import { busFileOperations, isolatedFileOperations } from './file-operations';

export function serveFileChannels(messages: Pick<Messages, 'handle'>): void {
  const handlers = tableOf(
    Object.values(FILE_METHOD),
    method => (event: MessageEvent, request: FileManagerRequest) =>
      answerIsolatedPage(method, event, request),
  );
  serve(messages, fileManagerRequests, prefixed('fileManager_', handlers));
}

async function answerIsolatedPage(
  method: FILE_METHOD,
  event: MessageEvent,
  { params, callback }: FileManagerRequest,
): Promise<unknown> {
  const result = await isolatedFileOperations[method](params ?? { path: '' });
  const answer = { ...result, options: params };
  if (!callback) return answer;
  const channel = encryptFileManagerMethod(method);
  event.reply(params?.type ? `Ret${channel}_${params.type}` : channel, answer);
  return undefined;
}

/** Every request gets one answer, at the page that asked. */
export async function answerFileRequest(
  event: MessageEvent,
  request: { event: string; data: { options: FileParams } },
): Promise<void> {
  FileManagerLog.info(`IpcFileManagerMain_start_{data: ${describeRequest(request)}}`);
  const { options } = request.data;
  const answer = await runBusOperation(event, request.event, options);
  event.reply(BusEvent.FileManagerChannel, { ...answer, options }, {});
}

async function runBusOperation(event: MessageEvent, method: string, options: FileParams): Promise<object> {
  try {
    const isKnown = Object.hasOwn(busFileMethods, method);
    if (isKnown && mayCall(busFileMethods[method as FILE_METHOD], method, event, [options])) {
      return await busFileOperations[method as FILE_METHOD](options);
    }
  } catch (error) {
    FileManagerLog.error(`IpcFileManagerMain_${method}_{error: ${error}}`);
  }
  return { code: 500, name: method, data: {} };
}
