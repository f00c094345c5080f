import { LocalDataKey } from '../vocabulary';
import type { ConnectionParameters } from './connection-settings';
import type { RoomConnection, ScsConfig } from './protocol';

/** How a class uses its signals, as its page and its course say. */
export interface SignalConfig {
  lessonId?: string | number;
  liveRoomId?: string | number;
  isAI?: boolean;
  isLIVE?: boolean | number;
  enableSocketChannel6?: boolean;
  enableLocalSignalPlayer?: boolean;
  courseConfig?: { signo_filter_blacklist?: unknown };
  /** Folders of the lesson's packages, by source type. */
  sourceConfig?: Record<number, { path?: string } | undefined>;
}

/** What is known of the room when its class begins. */
export interface RoomFacts {
  uid: string | number;
  /** What the room page asked for. */
  options: {
    lcsConfig?: RoomConnection[];
    liveRoomId?: string | number;
    streamRoomId?: string | number;
    lessonId?: string | number;
    isLowDevice?: unknown;
    qualityCheck?: unknown;
  };
  /** What the service told about the class. */
  classData: {
    lcsConfig?: RoomConnection[];
    liveRoomId: number;
    streamId?: string | number;
    isLowDevice?: unknown;
    qualityCheck?: unknown;
  };
}

/** Nobody teaches in a room under review, so there is nothing to connect to. */
export function isUnderReview({ isAI }: SignalConfig, { options, classData }: RoomFacts): boolean {
  return Boolean(isAI ? options.qualityCheck : Number(classData.qualityCheck));
}

export interface ClassConnectionParameters extends Omit<ConnectionParameters, 'scsConfig'> {
  /** Undefined if the service has sent none for this room. */
  scsConfig: ScsConfig | undefined;
}

/** An AI class takes `lcsConfig` from its page, every other class from the service. */
export function connectionParametersOf(
  config: SignalConfig,
  { uid, options, classData }: RoomFacts,
): ClassConnectionParameters {
  const { isAI = false, isLIVE = false, enableSocketChannel6: enableChannel6 = false } = config;
  const liveRoomId = options.liveRoomId || classData.liveRoomId;
  const lcsConfig = (isAI ? options : classData).lcsConfig ?? [];
  const streamId = options.streamRoomId || (!isAI && classData.streamId) || '';
  const prefix = LocalDataKey.LCS_CONNECT_ID_PREFIX;
  return {
    uid,
    connectID: `${prefix}${uid}${liveRoomId}`,
    regCacheID: `${prefix}${uid}`,
    scsConfig: lcsConfig.find(entry => Number(entry.liveRoomId) === Number(liveRoomId)),
    streamId: String(streamId),
    liveRoomId,
    lessonId: options.lessonId ?? '',
    enableChannel6,
    needSave2Reg: !isAI && Boolean(isLIVE),
    enablePongCheck: !(options.isLowDevice ?? classData.isLowDevice),
    enableAts: true,
  };
}
