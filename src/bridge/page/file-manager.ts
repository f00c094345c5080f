import { BusEvent } from '../../vocabulary/channels';
import type { FILE_METHOD } from '../../vocabulary/files';
import { describeRequest as describe } from './describe-request';
import { type DacetClientEmitOn, TO_MAIN_PROCESS } from './emit-on';
import { createUniqueTimestamp } from './unique-timestamp';

export type FileRecord = Record<string, unknown>;
export type FileCallback = (answer: FileRecord) => void;
type FileOperation = (options?: FileRecord, onReply?: FileCallback) => void;
/** Pages know one method under another spelling than the main process. */
type FileManager = Record<Exclude<FILE_METHOD, 'getPcPathConfig'> | 'getPCPathConfig', FileOperation>;

const EVENT = BusEvent.FileManagerChannel;

/** Files and folders on the student's machine, for pages without isolation. */
export function createFileManager(bus: DacetClientEmitOn): FileManager {
  const waitingCallbacks = new Map<string, FileCallback[]>();
  const keyOf = (method: unknown, options: FileRecord | undefined) => `${method}:${options?.type || ''}`;

  // An answer goes to all callers that wait for its kind. Later answers of that kind are ignored.
  bus.onClient(EVENT, pushed => {
    const answer = pushed as FileRecord;
    if (answer.name !== 'readFile' && answer.name !== 'listDir') {
      console.log(`IpcFileManagerRender_end_{res: ${describe(answer)}}`);
    }
    const key = keyOf(answer.name, answer.options as FileRecord);
    const callbacks = waitingCallbacks.get(key) ?? [];
    waitingCallbacks.delete(key);
    for (const callback of callbacks) callback(answer);
  });

  const sendRequest = (method: FILE_METHOD, options: FileRecord, onReply?: FileCallback) => {
    const key = keyOf(method, options);
    if (onReply) waitingCallbacks.set(key, [...(waitingCallbacks.get(key) ?? []), onReply]);
    const request = { event: method, data: { options } };
    console.log(`IpcFileManagerRender_start_{data: ${describe(request)}}`);
    bus.emit(EVENT, request, TO_MAIN_PROCESS);
  };
  /** An operation whose answer is recognised by the `type` that the page gives. */
  const withGivenType =
    (method: FILE_METHOD): FileOperation =>
    (options, onReply) =>
      sendRequest(method, { ...options }, onReply);
  /** An operation that gets a `type` of its own with every call, so that each call gets its own answer. */
  const withUniqueType =
    (method: FILE_METHOD): FileOperation =>
    (options, onReply) =>
      sendRequest(method, { ...options, type: createUniqueTimestamp() }, onReply);

  return {
    setDir: withGivenType('setDir'),
    getDir: withGivenType('getDir'),
    openDir: withGivenType('openDir'),
    checkDiskSpace: withGivenType('checkDiskSpace'),
    getLectureTotalCache: withGivenType('getLectureTotalCache'),
    removeLecture: withGivenType('removeLecture'),
    createDir: withUniqueType('createDir'),
    getPCPathConfig: withUniqueType('getPcPathConfig'),
    readFile: withUniqueType('readFile'),
    writeFile: withUniqueType('writeFile'),
    deleteFile: withUniqueType('deleteFile'),
    exists: withUniqueType('exists'),
    listDir: withUniqueType('listDir'),
  };
}
