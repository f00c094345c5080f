import type { ContainerSignalType } from '../vocabulary';
import type { Container } from './container';
import type { ContainerConfig } from './container-config';

/** What the dispatch reads of a classroom signal; the page gets the whole record. */
export interface ClassSignal {
  /** A number, or its text. */
  sig_no: number | string;
  data?: Record<string, unknown>;
  trace_id?: string | number;
  smt?: number;
  [more: string]: unknown;
}

/** One signal or command on its way to a container. */
export interface SignalConsumeConfig {
  container?: Container;
  conf?: ContainerConfig;
  signalType?: ContainerSignalType;
  /** Empty for commands and permanent starts. */
  signal: Partial<ClassSignal>;
  consumeId?: string;
  consumeResult?: boolean;
  command?: ContainerSignalType;
  commandData?: Record<string, unknown>;
}
