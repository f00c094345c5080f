/** What signals and commands bring to their container. */
import { sep } from 'node:path';
import { containerProtocol } from '../network';
import type { ContainerConfig } from './container-config';
import { getTracePoint } from './container-helpers';
import type { ClassSignal, SignalConsumeConfig } from './signals';

type Params = Record<string, unknown>;

/**
 * The parameters of a signal or command for each kind of operation. The container gets those of the one it carries out.
 */
export interface Delivery {
  signal: unknown;
  start: Params;
  update: Params;
}

/** Members of a signal's `data` that a starting page expects on the same level as the signal's own members. */
const LIFTED_MEMBERS = [
  'tid',
  'interactId',
  'interactui',
  'artInfo',
  'desc',
  'artCategory',
  'liveRoomId',
  'startTimeStamp',
  'shareMap',
];

export function createSignalDelivery({ signal, conf }: SignalConsumeConfig): Delivery {
  const common = createCommonParams(signal, conf);
  const data = signal.data ?? {};
  // A member that the signal lacks must not hide the class's own, such as the id of the live room.
  const members = LIFTED_MEMBERS.filter(name => data[name] !== undefined).map(name => [name, data[name]]);
  const pageInfo = { ...signal, ...Object.fromEntries(members) };
  return {
    signal,
    start: { ...conf?.containerStartParams, ...pageInfo, ...common },
    update: { ...signal, ...common },
  };
}

export function createCommandDelivery({ commandData: data = {}, conf }: SignalConsumeConfig): Delivery {
  const params = { ...data, ...containerProtocol._containerParamsFormat(data, 'command') };
  return { signal: data, start: { ...conf?.containerStartParams, ...params }, update: params };
}

/** Parameters that a container gets with every signal. */
function createCommonParams(signal: Partial<ClassSignal>, conf: ContainerConfig | undefined): Params {
  const params = {
    rootPath: conf?.rootPath,
    sourceType: conf?.sourceType,
    internalProgramPath: `${conf?.rootPath}${sep}`,
    interactSourcePath: conf?.resourcePath,
    signoData: signal,
    interactId: signal.data?.interactId,
    tracePoint: getTracePoint(signal),
    resourceSplit: conf?.resourceSplit,
    isAIClass: conf?.isAIClass,
  };
  return containerProtocol._containerParamsFormat(params, 'signal');
}
