/** One signal that a dispatcher has handed to the containers. */
export interface FinishedDispatch {
  consumeResult?: boolean;
  /** A `ContainerSignalType`. */
  signalType: number;
  conf?: { sourceType?: string | number };
}
export interface RetryState {
  retryCount?: number;
}
export interface DispatchCounters {
  start(): void;
  afterDispatch(config: FinishedDispatch, retryState: RetryState): void;
  stop(): void;
  cacheSourceTypeDispatchResult(result: {
    sourceType: string | number;
    result: boolean;
    retry?: number;
    signalType: number;
  }): void;
  sendSourceTypePoint(): void;
}

export function countDispatchLog(): DispatchCounters {
  return {
    start() {},
    afterDispatch() {},
    stop() {},
    cacheSourceTypeDispatchResult() {},
    sendSourceTypePoint() {},
  };
}
