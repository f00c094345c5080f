import { ContainerManagerLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { ContainerSignalTypeText, IAPMToolPointName } from '../../vocabulary';
import { apmTool } from '../senders/apm';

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
export interface DispatchResult {
  sourceType: string | number;
  result: boolean;
  retry?: number;
  signalType: number;
}
export interface DispatchCounters {
  start(): void;
  afterDispatch(config: FinishedDispatch, retryState: RetryState): void;
  stop(): void;
  cacheSourceTypeDispatchResult(result: DispatchResult): void;
  sendSourceTypePoint(): void;
}

interface Tally {
  retry: number;
  succ: number;
  fail: number;
}
const createCounts = () => ({ retry: 0, succ: 0, fail: 0, all: 0 });

/** The counters of one dispatcher. */
export function countDispatchLog(): DispatchCounters {
  let counts = createCounts();
  const talliesBySource = new Map<string, Tally>();

  function cacheSourceTypeDispatchResult({
    sourceType,
    result,
    retry = 0,
    signalType,
  }: DispatchResult): void {
    if (sourceType === '') return;
    const key = `${sourceType}_${signalType}`;
    const tally = talliesBySource.get(key) ?? { retry: 0, succ: 0, fail: 0 };
    tally.retry += retry;
    tally[result ? 'succ' : 'fail'] += 1;
    talliesBySource.set(key, tally);
    ContainerManagerLog.debug('containerDispatchResultMap has sourceType', tally);
  }

  function sendSourceTypePoint(): void {
    try {
      const flatTallies = Object.fromEntries(
        [...talliesBySource].flatMap(([key, tally]) =>
          Object.entries(tally).map(([outcome, count]) => [`${key}_${outcome}`, count]),
        ),
      );
      ContainerManagerLog.debug('containerDispatchResultMap', flatTallies);
      apmTool._log2APMV2({
        point: IAPMToolPointName.CONTAINER_DISPATCH_SINGLE,
        result: JSON.stringify(flatTallies),
      });
    } catch (error) {
      ContainerManagerLog.error('sendSourceTypePoint error', messageOf(error));
    } finally {
      talliesBySource.clear();
    }
  }

  return {
    start() {},
    afterDispatch({ consumeResult = false, signalType, conf }, { retryCount = 0 }) {
      const sourceType = conf?.sourceType ?? '';
      if (retryCount) {
        apmTool._log2APMV2({
          point: IAPMToolPointName.CONTAINER_ERROR,
          retryCount,
          consumeResult: consumeResult ? 1 : 0,
          task: ContainerSignalTypeText[signalType],
          sourceType,
        });
      }
      if (!consumeResult) counts.fail++;
      else if (retryCount) counts.retry++;
      else counts.succ++;
      counts.all++;
      cacheSourceTypeDispatchResult({ sourceType, result: consumeResult, retry: retryCount, signalType });
    },
    stop() {
      const { succ, fail, retry, all } = counts;
      if (succ || fail || retry) {
        apmTool._log2APMV2({
          point: IAPMToolPointName.CONTAINER_DISPATCH,
          successCount: succ,
          failedCount: fail,
          retryCount: retry,
          allCount: all,
        });
        counts = createCounts();
      }
      sendSourceTypePoint();
    },
    cacheSourceTypeDispatchResult,
    sendSourceTypePoint,
  };
}
