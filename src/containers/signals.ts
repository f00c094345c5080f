import type { ClassSignal, ContainerSignalType } from '../vocabulary';
import type { Container } from './container';
import type { ContainerConfig } from './container-config';
import type { Question } from './question';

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
  /** The question that it came for. */
  question?: Question;
  /** How often its page was tried again. */
  retryCount?: number;
  broughtBackAt?: number;
  command?: ContainerSignalType;
  commandData?: Record<string, unknown>;
}
