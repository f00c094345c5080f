/** The host object of pages that share their globals with the bridge script. */
import type { PagePort } from '../../shell/page';
import { BusEvent, TargetType } from '../../vocabulary/channels';
import { createBeforeClassViews } from './before-class-views';
import { createHostWindow, type HostWindow } from './current-window';
import { type ContainerIdentity, DacetClientEmitOn, TO_MAIN_PROCESS } from './emit-on';
import { createFileManager } from './file-manager';
import { type DownloadCallback, LessonDownloadRequests } from './lesson-download-requests';
import { createMediaDevices } from './media/media-devices';
import { type CallV3, createCallV3, createFirstGenerationMethods, type PageMethods } from './page-methods';
import { createPageStore, type PageStore } from './page-store';
import { injectPreDownload } from './pre-download';
import { type FrameScope, type Listener, ReplyRouting } from './reply-routing';

export interface ClientIdentity extends ContainerIdentity {
  /** The id under which the page asks and is answered. */
  __browserWindowId__: number | undefined;
}

/** Reads from the page's address whether the page is a view, and in which window. */
export function containerENVChecker(port: Pick<PagePort, 'windowId'>, address: string): ClientIdentity {
  const query = URL.canParse(address) ? new URL(address).searchParams : new URLSearchParams();
  if (Number(query.get('isInBV')) !== 1) {
    return {
      __container__: TargetType.BW,
      __containerId__: port.windowId,
      __browserWindowId__: port.windowId,
    };
  }
  return {
    __container__: TargetType.BV,
    __containerId__: 0,
    __browserWindowId__: Number(query.get('BVParentID')),
  };
}

export class DacetClient implements ClientIdentity {
  readonly currentWindow: HostWindow;
  readonly canUseBV = true;
  readonly __container__: string;
  readonly __containerId__: number | undefined;
  readonly __browserWindowId__: number | undefined;
  readonly invokeEmitOn: DacetClientEmitOn;
  /** Pages construct the two managers themselves; the isolated build has them ready. */
  readonly openContextBridge = false;
  readonly LectureDownloadManager: new () => object;
  readonly FileManager: new () => object;
  readonly localData: PageStore;
  readonly BeforeClassBvManager: ReturnType<typeof createBeforeClassViews>;
  readonly invokeMethodV3: CallV3;
  readonly MediaDevices: ReturnType<typeof createMediaDevices>;

  private readonly routing: ReplyRouting;
  private readonly methods: PageMethods;

  constructor(scope: FrameScope & { InvokeMethodBody?: PageMethods }, port: PagePort) {
    const identity = containerENVChecker(port, scope.location.href);
    this.__container__ = identity.__container__;
    this.__containerId__ = identity.__containerId__;
    this.__browserWindowId__ = identity.__browserWindowId__;
    this.localData = createPageStore(port);
    this.BeforeClassBvManager = createBeforeClassViews(port);
    this.invokeMethodV3 = createCallV3(port);
    this.MediaDevices = createMediaDevices(port);

    this.routing = new ReplyRouting(scope, port);
    // Frames within the page hear of the window in the same way as they get their answers.
    this.currentWindow = createHostWindow({
      ...port,
      on: (name, listener) => this.routing.add(name, listener),
    });
    this.methods = createFirstGenerationMethods(port, () => this.routing.callerId);
    injectPreDownload('v1', this.methods, port, this.localData);
    scope.InvokeMethodBody = this.methods;

    const bus = new DacetClientEmitOn(port, identity);
    this.invokeEmitOn = bus;
    this.FileManager = class FileManager {
      constructor() {
        Object.assign(this, createFileManager(bus));
      }
    };
    this.LectureDownloadManager = createDownloadManagerClass(bus);
    console.log(`DacetClient injected${scope.location.href}`);
  }

  invokeMethod(name: string, ...args: unknown[]): void {
    if (!this.methods[name]) console.log(`method:${name} not exit`);
    (this.methods[name] ?? this.methods.MethodNotFound)?.(...args);
  }

  /** A function as last argument gets the first answer, if the answer's name is "Re" plus the method's name. */
  invokeMethodV2(name: string, ...args: unknown[]): void {
    const onReply = typeof args.at(-1) === 'function' ? (args.pop() as Listener) : undefined;
    if (onReply && this.methods[name]) this.once(`Re${name}`, onReply);
    this.invokeMethod(name, ...args);
  }

  close(): void {
    this.currentWindow.close();
  }

  addEventListener(name: string, listener: Listener): void {
    this.routing.add(name, listener);
  }

  removeEventListener(name: string, listener: Listener): void {
    this.routing.remove(name, listener);
  }

  private once(name: string, listener: Listener): void {
    const onceListener: Listener = payload => {
      this.routing.remove(name, onceListener);
      listener(payload);
    };
    this.routing.add(name, onceListener);
  }
}

function createDownloadManagerClass(bus: DacetClientEmitOn): new () => object {
  const channel = BusEvent.IpcLectureDownloadChannel;
  return class LectureDownloadManager {
    private readonly downloads = new LessonDownloadRequests(
      {
        send: (event, data) => bus.emit(channel, { event, data }, TO_MAIN_PROCESS),
        listen: listener => {
          bus.onClient(channel, push => listener(push as Parameters<typeof listener>[0]));
        },
      },
      { retriesByDefault: false, keepsRequestId: false },
    );

    async startDownload(data: { id?: unknown }, onReply?: DownloadCallback): Promise<void> {
      if (!data?.id) throw new Error('not found id');
      console.log('startDownload', JSON.stringify(data));
      this.downloads.start(data, onReply);
    }

    async stopDownload(id: unknown, onReply?: DownloadCallback): Promise<void> {
      console.log('LectureDownloadManager stopDownload', id);
      if (typeof id !== 'string') throw new Error('Stopping download ID not found');
      this.downloads.stop(id, onReply);
    }

    async downloadNotes(data: Record<string, unknown>, onReply?: DownloadCallback): Promise<void> {
      console.log('downloadNotes', JSON.stringify(data));
      this.downloads.downloadNotes(data, onReply);
    }
  };
}
