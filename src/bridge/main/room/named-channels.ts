/** Two channels that carry many small requests by name. */
import { appState, STATE } from '../../../base/store/state-hub';
import { messageOf } from '../../../base/tools/failures';
import { behaviorLog } from '../../../monitoring/reports/reports';
import { systemInfo } from '../../../monitoring/system/system';
import { systemHelper } from '../../../monitoring/system/system-helper';
import type {
  MonitorRequests,
  NamedChannelError,
  NamedChannelRequest,
  NamedChannelSuccess,
  namedRequests,
  SystemRequests,
} from '../../../vocabulary/contracts/second-generation';
import type { RoomHandlers } from './room-call';

type Operation = (...args: never[]) => unknown;
type Operations<Requests> = {
  [Name in keyof Requests]: Requests[Name] extends (...args: infer Given) => infer Answer
    ? (...args: Given) => Answer | Promise<Answer>
    : never;
};

const system: Operations<SystemRequests> = {
  EV2GetVolume: () => systemHelper.getAudioVolume(),
  EV2SetVolume: volume => systemHelper.setAudioVolume(volume),
  EV2GetNetwork: () => systemInfo.getNetwork(),
  EV2GetAppInfo: () => appState.getState(STATE.APP.APP_INFO),
  EV2GetCpuUsage: () => systemHelper.getCpuUsage(),
};

const monitor: Operations<MonitorRequests> = {
  EV2NodePlayerError: options => behaviorLog.nodePlayerError(options),
  EV2NodePlayerUbs: options => behaviorLog.nodePlayerUbs(options),
  EV2GetSimpleLog: () => behaviorLog.getSimpleLog(),
  EV2MarkPerfLog: ({ extMsg }) => behaviorLog.markPerfLog(extMsg),
};

export const namedHandlers: RoomHandlers<typeof namedRequests> = {
  system: (_, request) => answer(system, request),
  monitor: (_, request) => answer(monitor, request),
};

export async function answer(
  operations: object,
  request: NamedChannelRequest,
): Promise<NamedChannelSuccess | NamedChannelError> {
  const { name, payload } = request;
  const funcName = String(name);
  try {
    const args: unknown = payload ? JSON.parse(payload) : request;
    if (!Object.hasOwn(operations, name)) throw new Error(`未知的 IPC 消息 ${funcName}`);
    const run = operations[name as keyof typeof operations] as Operation;
    const data = await run(...([args].flat() as never[]));
    return { type: 'success', data, funcName, errNo: 0, errMsg: 'success' };
  } catch (error) {
    return { type: 'error', errNo: 1, errMsg: messageOf(error), funcName };
  }
}
