/** Two channels that carry many small requests and messages by name. */
import { appState, STATE } from '../../../base/store/state-hub';
import { messageOf } from '../../../base/tools/failures';
import { behaviorLog } from '../../../monitoring/reports/reports';
import { systemInfo } from '../../../monitoring/system/system';
import { systemHelper } from '../../../monitoring/system/system-helper';
import { windows } from '../../../shell';
import type { Transferable } from '../../../shell/types';
import type { PushTarget } from '../../../vocabulary/contracts/channel';
import type {
  MonitorChannelMethods,
  NamedChannelError,
  NamedChannelRequest,
  NamedChannelSuccess,
  NamedPushes,
  namedRequests,
  SystemChannelMethods,
} from '../../../vocabulary/contracts/second-generation';
import type { RoomHandlers } from './room-call';

type Operation = (...args: never[]) => unknown;
type Operations<Requests> = {
  [Name in keyof Requests]: Requests[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Answer | Promise<Answer>
    : never;
};

export class HostRequestChannel<Requests> {
  private readonly listeners = new Map<string, Operation>();

  constructor(
    private readonly channel: keyof typeof namedRequests,
    private readonly operations: Operations<Requests>,
  ) {
    this.restore();
  }

  /** Leaves only the channel's own operations: forgets those that `on` has added, and brings back what `off` has removed. */
  restore(): void {
    this.listeners.clear();
    for (const [name, operation] of Object.entries<Operation>(this.operations))
      this.listeners.set(name, operation);
  }

  /**
   * Answers the requests of this name until the class ends. Each class has to add it again when it has been entered: what is
   * added on the way there may be lost. Courseware may send these requests, too, unless the channel's row in
   * `namedRequests` asks for more rights.
   */
  on(name: string, operation: Operation): void {
    if (this.listeners.has(name)) throw new Error(`消息处理 ${name} 已存在`);
    this.listeners.set(name, operation);
  }

  off(name: string): void {
    this.listeners.delete(name);
  }

  /** Sends a message to the window's own page, or to those of all windows if no id is given. */
  send(name: string, targetWindowId?: number, ...payload: Transferable[]): void {
    for (const { id, page } of windows.all()) {
      const target: PushTarget<NamedPushes> = page;
      if (targetWindowId === undefined || targetWindowId === id) target.send(this.channel, { name, payload });
    }
  }

  async answer(request: NamedChannelRequest): Promise<NamedChannelSuccess | NamedChannelError> {
    const { name, payload } = request;
    const funcName = String(name);
    try {
      const args: unknown = payload ? JSON.parse(payload) : request;
      const run = this.listeners.get(funcName);
      if (!run) throw new Error(`未知的 IPC 消息 ${funcName}`);
      const data = await run(...([args].flat() as never[]));
      return { type: 'success', data, funcName, errNo: 0, errMsg: 'success' };
    } catch (error) {
      return { type: 'error', errNo: 1, errMsg: messageOf(error), funcName };
    }
  }
}

export const systemChannel = new HostRequestChannel<SystemChannelMethods>('system', {
  EV2GetVolume: () => systemHelper.getAudioVolume(),
  EV2SetVolume: volume => systemHelper.setAudioVolume(volume),
  EV2GetNetwork: () => systemInfo.getNetwork(),
  EV2GetAppInfo: () => appState.getState(STATE.APP.APP_INFO),
  EV2GetCpuUsage: () => systemHelper.getCpuUsage(),
});

export const monitorChannel = new HostRequestChannel<MonitorChannelMethods>('monitor', {
  EV2NodePlayerError: options => behaviorLog.nodePlayerError(options),
  EV2NodePlayerUbs: options => behaviorLog.nodePlayerUbs(options),
  EV2GetSimpleLog: () => behaviorLog.getSimpleLog(),
  EV2MarkPerfLog: ({ extMsg }) => behaviorLog.markPerfLog(extMsg),
});

export const namedHandlers: RoomHandlers<typeof namedRequests> = {
  system: (_, request) => systemChannel.answer(request),
  monitor: (_, request) => monitorChannel.answer(request),
};
