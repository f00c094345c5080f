import type { ClassSignal, ContainerSignalType } from '../vocabulary';
import type { Activity, RequestedChange } from './activity';
import type { Container } from './container';
import type { ContainerConfig } from './container-config';

export type { ClassSignal };

/** One signal or command on its way to a container. */
export interface SignalConsumeConfig {
  container?: Container;
  conf?: ContainerConfig;
  signalType?: ContainerSignalType;
  /** Empty for commands and permanent starts. */
  signal: Partial<ClassSignal>;
  consumeId?: string;
  consumeResult?: boolean;
  /** The activity that it came for. */
  activity?: Activity;
  /** The change of the activity that it asks for. */
  change?: RequestedChange;
  /** How often its page was tried again. */
  retryCount?: number;
  reopenedAt?: number;
  command?: ContainerSignalType;
  commandData?: Record<string, unknown>;
}
