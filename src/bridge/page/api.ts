/** The host objects as pages may rely on them, `DacetClient` in either of its builds. Types only. */
import type { createBeforeClassViews } from './before-class-views';
import type { HostWindow } from './current-window';
import type { createMediaDevices } from './media/media-devices';
import type { CallV3 } from './page-methods';
import type { PageStore } from './page-store';

export type { EV2Client } from './room/ev2-client';

export interface DacetClientApi {
  invokeMethod(method: string, ...args: unknown[]): void;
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
  /** True: `FileManager` and `LectureDownloadManager` are ready objects. False: classes to construct, once. */
  openContextBridge: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: see `openContextBridge`
  FileManager: any;
  // biome-ignore lint/suspicious/noExplicitAny: see `openContextBridge`
  LectureDownloadManager: any;
}
