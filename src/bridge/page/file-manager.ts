import { BusEvent } from '../../vocabulary/channels';
import type { FILE_METHOD } from '../../vocabulary/files';
import { describeRequest as describe } from './describe-request';
import { type DacetClientEmitOn, TO_MAIN_PROCESS } from './emit-on';
import { createUniqueMoment } from './unique-moment';

export type FileRecord = Record<string, unknown>;
export type FileReply = (answer: FileRecord) => void;
type FileOperation = (options?: FileRecord, reply?: FileReply) => void;
/** Pages know one method under another spelling than the main process. */
type FileManager = Record<Exclude<FILE_METHOD, 'getPcPathConfig'> | 'getPCPathConfig', FileOperation>;

const EVENT = BusEvent.FileManagerChannel;

/** Files and folders on the student's machine, for pages without isolation. */
export function createFileManager(bus: DacetClientEmitOn): FileManager {
  const waitingReplies = new Map<string, FileReply[]>();
  const keyOf = (method: unknown, options: FileRecord | undefined) => `${method}:${options?.type || ''}`;

  // An answer goes to all callers that wait for its kind. Later answers of that kind are ignored.
  bus.onClient(EVENT, pushed => {
    const answer = pushed as FileRecord;
    if (answer.name !== 'readFile' && answer.name !== 'listDir') {
      console.log(`IpcFileManagerRender_end_{res: ${describe(answer)}}`);
    }
    const key = keyOf(answer.name, answer.options as FileRecord);
    const replies = waitingReplies.get(key) ?? [];
    waitingReplies.delete(key);
    for (const reply of replies) reply(answer);
  });

  const sendRequest = (method: FILE_METHOD, options: FileRecord, reply?: FileReply) => {
    const key = keyOf(method, options);
    if (reply) waitingReplies.set(key, [...(waitingReplies.get(key) ?? []), reply]);
    const request = { event: method, data: { options } };
    console.log(`IpcFileManagerRender_start_{data: ${describe(request)}}`);
    bus.emit(EVENT, request, TO_MAIN_PROCESS);
  };
  /** An operation whose answer is recognised by the `type` that the page gives. */
  const byType =
    (method: FILE_METHOD): FileOperation =>
    (options, reply) =>
      sendRequest(method, { ...options }, reply);
  /** An operation that gets a `type` of its own with every call, so that each call gets its own answer. */
  const byMoment =
    (method: FILE_METHOD): FileOperation =>
    (options, reply) =>
      sendRequest(method, { ...options, type: createUniqueMoment() }, reply);

  return {
    setDir: byType('setDir'),
    getDir: byType('getDir'),
    openDir: byType('openDir'),
    checkDiskSpace: byType('checkDiskSpace'),
    getLectureTotalCache: byType('getLectureTotalCache'),
    removeLecture: byType('removeLecture'),
    createDir: byMoment('createDir'),
    getPCPathConfig: byMoment('getPcPathConfig'),
    readFile: byMoment('readFile'),
    writeFile: byMoment('writeFile'),
    deleteFile: byMoment('deleteFile'),
    exists: byMoment('exists'),
    listDir: byMoment('listDir'),
  };
}
