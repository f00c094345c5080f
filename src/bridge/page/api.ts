/** The host objects as pages may rely on them, `DacetClient` in either of its builds. Types only. */
import type { LocalCommonData } from '../../base/class-data/local-common-data';
import type { createBeforeClassViews } from './before-class-views';
import type { HostWindow } from './current-window';
import type { ClientIdentity } from './dacet-client';
import type { DacetClientEmitOn } from './emit-on';
import type { createMediaDevices } from './media/media-devices';
import type { CallV3 } from './page-methods';
import type { PageStore } from './page-store';
import type { EV2Client } from './room/ev2-client';
import type { createHttpEntries } from './room/mount';
import type {
  AiSignalPlayer,
  BvContainerManager,
  BvSignalManager,
  BvSignalPlayer,
} from './room/signal-proxies';

export type { EV2Client };

/** A classroom's views have all optional members, its other pages only some. */
export type EV2ClientApi = EV2Client & Partial<ViewMembers & Media>;

// biome-ignore lint/suspicious/noExplicitAny: a package's types can't contain the players' classes
type Media = Record<'QELPLAYER' | 'QELPLAYERV2' | 'QELPLAYERV4' | 'AILib', any>;

interface ViewMembers extends ReturnType<typeof createHttpEntries> {
  localData: PageStore;
  CommonData: LocalCommonData;
  signalPlayer: BvSignalPlayer;
  signalManager: BvSignalManager;
  aiSignalPlayer: AiSignalPlayer;
  containerManager: BvContainerManager;
  MediaDevices: ReturnType<typeof createMediaDevices>;
}

/** Isolated pages lack the optional members. */
export interface DacetClientApi extends Partial<ClientIdentity> {
  invokeEmitOn?: DacetClientEmitOn;
  invokeMethod(method: string, ...args: unknown[]): void;
  /** A function as last argument gets the first answer that is named "Re" plus the method. In isolated pages it gets none. */
  invokeMethodV2(method: string, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: every event has its own record
  addEventListener(name: string, listener: (payload: any) => void): void;
  // biome-ignore lint/suspicious/noExplicitAny: see above
  removeEventListener(name: string, listener: (payload: any) => void): void;
  invokeMethodV3: CallV3;
  localData: PageStore;
  BeforeClassBvManager: ReturnType<typeof createBeforeClassViews>;
  MediaDevices: ReturnType<typeof createMediaDevices>;
  currentWindow: Pick<HostWindow, 'on'>;
  close(): void;
  canUseBV: boolean;
  /** True: `FileManager` and `LectureDownloadManager` are ready objects. False: classes to construct, once. */
  openContextBridge: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: see `openContextBridge`
  FileManager: any;
  // biome-ignore lint/suspicious/noExplicitAny: see `openContextBridge`
  LectureDownloadManager: any;
}
