/** `EV2Client`, the host object of a classroom's pages: the window's own page and the views in it. */
import type { LocalCommonData } from '../../../base/class-data/local-common-data';
import type { PagePort } from '../../../shell/page';
import type { TargetType } from '../../../vocabulary/channels';
import { PC_STAGE_ENUM } from '../../../vocabulary/rooms';
import { createHostWindow, type HostWindow } from '../current-window';
import { type BusMember, IpcFunc } from './event-bus';
import { createNativeUi } from './native-ui';
import type { PageData } from './page-data';
import { createRoomMethods } from './page-methods';
import { createMonitor, createSystem } from './services';
import { createViewManager } from './view-manager';

/** What every page of a classroom has. The bridge scripts add what their kind of page needs beside it. */
export class EV2Client implements BusMember {
  readonly currentWindow: HostWindow;
  readonly currentWebContents: { readonly id: number };
  readonly invokeMethod: ReturnType<typeof createRoomMethods>;
  readonly bvManager: ReturnType<typeof createViewManager>;
  readonly clientUI: ReturnType<typeof createNativeUi>;
  readonly system: ReturnType<typeof createSystem>;
  readonly monitor: ReturnType<typeof createMonitor>;
  readonly invokeEmitOn: IpcFunc;
  readonly PC_STAGE_ENUM = PC_STAGE_ENUM;
  readonly __containerId__: number;
  readonly __browserWindowId__: number;
  readonly __containerType__ = '';
  readonly __apiVersion__ = '2.6';
  /** False, because pages of a classroom aren't isolated. */
  readonly openContextBridge = false;
  /** The data of the class, if the page's bridge script adds it. */
  declare readonly CommonData?: LocalCommonData;
  /** Filled in by the main process when the page has loaded. */
  __browserViewName__ = '';
  /** Not a method of the class: pages may use a copy of this object, which has none. */
  readonly close = () => this.currentWindow.close();

  constructor(
    port: PagePort,
    data: PageData,
    readonly __container__: TargetType,
  ) {
    this.currentWindow = createHostWindow(port);
    this.currentWebContents = { id: port.pageId };
    this.__containerId__ = port.pageId;
    this.__browserWindowId__ = port.windowId;
    const getIds = () => ({ bwId: this.__browserWindowId__, bvId: this.__containerId__ });
    this.invokeEmitOn = new IpcFunc(port, this);
    this.invokeMethod = createRoomMethods(port, {
      getIds,
      bus: this.invokeEmitOn,
      store: { get: key => data.store.get(key) },
      // Pages without data of the class can't ask the room's page to play, so they play their sounds themselves.
      isMeeting: () => Boolean(this.CommonData?.getSwitchConfig('meetingMode')?.status),
    });
    this.bvManager = createViewManager(port, getIds);
    this.clientUI = createNativeUi(port);
    this.system = createSystem(port);
    this.monitor = createMonitor(port);
  }
}
