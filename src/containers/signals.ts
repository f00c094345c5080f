import type { ClassSignal, ContainerSignalType } from '../vocabulary';
import type { Activity, RequestedChange } from './activity';
import type { Container } from './container';
import type { ContainerConfig } from './container-config';

export type { ClassSignal };

/** A request: one signal or command for a container. */
export interface SignalConsumeConfig {
  readonly container?: Container;
  readonly conf?: ContainerConfig;
  readonly signalType?: ContainerSignalType;
  /** Empty for commands and permanent starts. */
  readonly signal: Partial<ClassSignal>;
  readonly consumeId?: string;
  /** Whether the container has carried it out. Set only in copies, for `afterSignalHandled` and the counters. */
  readonly consumeResult?: boolean;
  readonly command?: ContainerSignalType;
  readonly commandData?: Record<string, unknown>;
}

/** The tries to carry out one request. What restores a page later has tries of its own. */
export interface Consumption {
  readonly request: SignalConsumeConfig;
  readonly activity: Activity;
  /** The change that the request asks for. */
  readonly change?: RequestedChange;
  retryCount: number;
}
