/** `EV2Client.system` and `EV2Client.monitor`: small services of the main process, each behind one channel. */
import type { Unsubscribe } from '../../../shell/types';
import type { PushSource } from '../../../vocabulary/contracts/channel';
import type {
  MonitorChannelMethods,
  NamedChannelSuccess,
  NamedPushes,
  namedRequests,
  roomMessages,
  SystemChannelMethods,
} from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';

type NamedPort = TypedPort<typeof namedRequests> & PushSource<NamedPushes>;

/** The page's end of a channel that carries many requests and messages by name. */
function createChannel(port: NamedPort, channel: keyof typeof namedRequests) {
  return {
    /** Resolves to a record that has the result as `data`, and rejects with the text of the error. */
    async send(name: string, ...args: unknown[]): Promise<NamedChannelSuccess> {
      const answer = await port.request(channel, { name, payload: JSON.stringify(args) });
      return answer.type === 'success' ? answer : Promise.reject(answer.errMsg);
    },
    /** Calls the listener with the values of each message of this name. Returns the function that removes it. */
    on(name: string, listener: (...values: unknown[]) => void): Unsubscribe {
      if (!name || typeof listener !== 'function') throw new Error('Invalid listener parameters');
      return port.on(channel, push => {
        if (push.name === name) listener(...push.payload);
      });
    },
  };
}

/** Makes methods that each send one request. */
const createMethodFactory =
  <Requests>({ send }: ReturnType<typeof createChannel>) =>
  <Name extends keyof Requests & string>(name: Name) =>
  (...args: Requests[Name] extends (...args: infer Args) => unknown ? Args : never) =>
    send(name, ...args) as Promise<
      NamedChannelSuccess<Requests[Name] extends (...args: never) => infer Answer ? Awaited<Answer> : never>
    >;

export function createSystem(port: NamedPort & TypedPort<typeof roomMessages>) {
  const channel = createChannel(port, 'system');
  const createMethod = createMethodFactory<SystemChannelMethods>(channel);
  let hasSubscribedToLock = false;
  return {
    ...channel,
    systemLock(listener?: (isLocked: boolean) => void): void {
      // One request is enough, because its messages reach every listener.
      if (!hasSubscribedToLock) port.send('EV2SystemLock');
      hasSubscribedToLock = true;
      if (typeof listener === 'function') port.on('EV2SystemLock', listener);
    },
    getVolume: createMethod('EV2GetVolume'),
    setVolume: createMethod('EV2SetVolume'),
    getNetwork: createMethod('EV2GetNetwork'),
    getAppInfo: createMethod('EV2GetAppInfo'),
    getCpuUsage: createMethod('EV2GetCpuUsage'),
  };
}

export function createMonitor(port: NamedPort) {
  const channel = createChannel(port, 'monitor');
  const createMethod = createMethodFactory<MonitorChannelMethods>(channel);
  const markPerfLog = createMethod('EV2MarkPerfLog');
  return {
    ...channel,
    nodePlayerError: createMethod('EV2NodePlayerError'),
    nodePlayerUbs: createMethod('EV2NodePlayerUbs'),
    getSimpleLog: createMethod('EV2GetSimpleLog'),
    markPerfLog: (extMsg?: string) => markPerfLog({ extMsg }),
  };
}
