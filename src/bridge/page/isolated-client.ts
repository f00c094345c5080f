/**
 * The host object of pages whose globals are isolated from the bridge script. It has the members of `DacetClient`, but
 * every name travels on a channel of its own, and answers don't name the caller.
 */
import type { PagePort } from '../../shell/page';
import { BusEvent } from '../../vocabulary/channels';
import { FILE_METHOD } from '../../vocabulary/files';
import {
  encryptFileManagerMethod,
  encryptInvokeMethod,
  encryptLectureMethod,
} from '../../vocabulary/first-generation';
import { createBeforeClassViews } from './before-class-views';
import { createHostWindow } from './current-window';
import type { FileCallback, FileRecord } from './file-manager';
import { type DownloadCallback, LessonDownloadRequests } from './lesson-download-requests';
import { createMediaDevices } from './media/media-devices';
import { createCallV3 } from './page-methods';
import { createPageStore } from './page-store';
import type { Listener } from './reply-routing';

/** Events that are heard without a prefix. */
const PLAIN_CHANNELS = new Set(['SystemInfo', 'FilesSelected']);

export function createContextBridgeAdapter(port: PagePort) {
  const currentWindow = createHostWindow(port);
  return {
    localData: createPageStore(port),
    FileManager: createIsolatedFileManager(port),
    LectureDownloadManager: createIsolatedDownloads(port),
    BeforeClassBvManager: createBeforeClassViews(port),
    invokeMethodV3: createCallV3(port),
    MediaDevices: createMediaDevices(port),
    openContextBridge: true,
    canUseBV: true,
    close: currentWindow.close,
    currentWindow: { on: currentWindow.on },
    ...createEvents(port),
    invokeMethod(name: string, ...args: unknown[]): void {
      const onReply = args.at(-1);
      const hasCallback = typeof onReply === 'function';
      const channel = encryptInvokeMethod(name);
      if (hasCallback) listenOnce(port, channel, payload => onReply(payload));
      port.send(channel, [...(hasCallback ? args.slice(0, -1) : args), { callback: hasCallback }]);
    },
    invokeMethodV2(name: string, ...args: unknown[]): void {
      port.send(encryptInvokeMethod(name), typeof args.at(-1) === 'function' ? args.slice(0, -1) : args);
    },
  };
}

function createEvents(port: Pick<PagePort, 'on'>) {
  const subscriptions = new Map<string, Map<Listener, () => void>>();
  return {
    addEventListener(name: string, listener: Listener): void {
      const listeners = subscriptions.get(name) ?? new Map<Listener, () => void>();
      subscriptions.set(name, listeners);
      listeners.get(listener)?.();
      const channel = PLAIN_CHANNELS.has(name) ? name : encryptInvokeMethod(name);
      listeners.set(
        listener,
        port.on(channel, payload => listener(payload)),
      );
    },
    /** Ends every listener of the name, whichever is given. */
    removeEventListener(name: string): void {
      for (const unsubscribe of subscriptions.get(name)?.values() ?? []) unsubscribe();
      subscriptions.delete(name);
    },
  };
}

function listenOnce(port: Pick<PagePort, 'on'>, channel: string, listener: Listener): void {
  const unsubscribe = port.on(channel, payload => {
    unsubscribe();
    listener(payload);
  });
}

type IsolatedFileOperation = (params?: FileRecord, onReply?: FileCallback) => Promise<unknown> | undefined;

/** `onReply` gets the answer; without it, the answer is the result of the promise. */
function createIsolatedFileManager(port: Pick<PagePort, 'on' | 'request'>) {
  const createOperation =
    (method: FILE_METHOD): IsolatedFileOperation =>
    (params, onReply) => {
      const channel = encryptFileManagerMethod(method);
      const hasCallback = typeof onReply === 'function';
      const pendingAnswer = port.request(channel, { params, callback: false }).catch(error => {
        console.error(channel, error);
        throw error;
      });
      if (!hasCallback) return pendingAnswer;
      // An error in the page's own function isn't caught, so that it is reported like any other error of the page.
      void pendingAnswer.then(
        answer => onReply(answer as FileRecord),
        () => {},
      );
      return undefined;
    };
  const operations = Object.fromEntries(
    Object.values(FILE_METHOD).map(method => [method, createOperation(method)]),
  ) as Record<FILE_METHOD, IsolatedFileOperation>;
  return { ...operations, getPCPathConfig: operations.getPcPathConfig };
}

function createIsolatedDownloads(port: Pick<PagePort, 'send' | 'on'>) {
  const downloads = new LessonDownloadRequests(
    {
      send: (event, data) => port.send(encryptLectureMethod(event), { event, data }),
      listen: listener => {
        port.on(BusEvent.IpcLectureDownloadChannel, listener);
      },
    },
    { retriesByDefault: true, keepsRequestId: true },
  );
  return {
    startDownload: (params: Record<string, unknown>, onReply?: DownloadCallback) =>
      downloads.start(params, onReply),
    stopDownload: (id: unknown, onReply?: DownloadCallback) => downloads.stop(id, onReply),
    downloadNotes: (params: Record<string, unknown>, onReply?: DownloadCallback) =>
      downloads.downloadNotes(params, onReply),
  };
}
