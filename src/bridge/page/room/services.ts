/** `EV2Client.system` and `EV2Client.monitor`: small services of the main process, each behind one channel. */
import type {
  MonitorRequests,
  NamedChannelSuccess,
  namedRequests,
  roomMessages,
  SystemRequests,
} from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';

/** Resolves to a record that has the result as `data`, and rejects with the text of the error. */
const calling =
  <Requests>(port: TypedPort<typeof namedRequests>, channel: keyof typeof namedRequests) =>
  <Name extends keyof Requests & string>(name: Name) =>
  async (...args: Requests[Name] extends (...args: infer Given) => unknown ? Given : never) => {
    const answer = await port.request(channel, { name, payload: JSON.stringify(args) });
    if (answer.type !== 'success') return Promise.reject(answer.errMsg);
    return answer as NamedChannelSuccess<
      Requests[Name] extends (...args: never) => infer Answer ? Awaited<Answer> : never
    >;
  };

export function createSystem(port: TypedPort<typeof namedRequests> & TypedPort<typeof roomMessages>) {
  const call = calling<SystemRequests>(port, 'system');
  let followsLock = false;
  return {
    systemLock(listener?: (isLocked: boolean) => void): void {
      // One request is enough, because its messages reach every listener.
      if (!followsLock) port.send('EV2SystemLock');
      followsLock = true;
      if (typeof listener === 'function') port.on('EV2SystemLock', listener);
    },
    getVolume: call('EV2GetVolume'),
    setVolume: call('EV2SetVolume'),
    getNetwork: call('EV2GetNetwork'),
    getAppInfo: call('EV2GetAppInfo'),
    getCpuUsage: call('EV2GetCpuUsage'),
  };
}

export function createMonitor(port: TypedPort<typeof namedRequests>) {
  const call = calling<MonitorRequests>(port, 'monitor');
  const markPerfLog = call('EV2MarkPerfLog');
  return {
    nodePlayerError: call('EV2NodePlayerError'),
    nodePlayerUbs: call('EV2NodePlayerUbs'),
    getSimpleLog: call('EV2GetSimpleLog'),
    markPerfLog: (extMsg?: string) => markPerfLog({ extMsg }),
  };
}
