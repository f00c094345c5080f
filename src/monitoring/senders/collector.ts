import { netRequest } from '../../base/http/net-request';
import { accessKeys, apis } from '../../config';
import { within } from '../../shell/tools/time-limit';

export interface ReportKind {
  logType: string;
  authKey: string;
  timeoutMs: number;
}

const { collector, healthCollector } = accessKeys;

/** The kinds of reports that the collector takes. */
export const REPORT_KINDS = {
  performance: { logType: 'tuvo_pf', authKey: collector, timeoutMs: 500_000 },
  signal: { logType: 'tuvo_sign', authKey: collector, timeoutMs: 50_000 },
  tracking: { logType: 'tuvo_pctopic', authKey: collector, timeoutMs: 50_000 },
  health: { logType: 'tuvo_detect', authKey: healthCollector, timeoutMs: 50_000 },
  logUpload: { logType: 'monitor_offline', authKey: collector, timeoutMs: 50_000 },
} satisfies Record<string, ReportKind>;

/** Callbacks that log how sending a report went. Each reporter has its own texts and log levels. */
export interface OutcomeCallbacks {
  onSuccess(answer: string): void;
  /** Answered, but not with a status from 200 to 299. */
  onRefusal(answer: string): void;
  onFailure(error: unknown): void;
}

/**
 * The highest `concurrencyLimit`. A burst of signals causes thousands of reports, and each takes as much of the main
 * process's time as its signal.
 */
const MAX_CONCURRENCY = 20;
/** How long a report without an answer may keep others waiting. An attempt to connect takes no longer. */
const MAX_BLOCKING_MS = 10_000;
/** Limits the reports that pile up when the collector never answers. */
const MAX_WAITING = 10_000;
/**
 * Number of reports that may be sent at the same time: 1 until the collector answers, and again when a report fails or
 * stays without an answer. Node looks up only two names at a time, and some schools' name servers never answer for the
 * collector: more reports would keep the class's own requests waiting for minutes.
 */
let concurrencyLimit = 1;
let activeCount = 0;
/** Functions that start the reports which wait for their turn. */
const waitingStarts: (() => void)[] = [];

function sendNext(): void {
  while (waitingStarts.length > 0 && activeCount < concurrencyLimit) {
    activeCount++;
    waitingStarts.shift()!();
  }
}

/** One report, one request, in the order in which they come. Never rejects. */
export async function postReport(
  kind: ReportKind,
  record: Record<string, unknown>,
  outcome: OutcomeCallbacks,
): Promise<void> {
  if (waitingStarts.length >= MAX_WAITING)
    return outcome.onFailure(new Error('too many reports are waiting'));
  await new Promise<void>(start => {
    waitingStarts.push(start);
    sendNext();
  });
  const whenAnswered = send(kind, record, outcome);
  void within(whenAnswered, MAX_BLOCKING_MS).then(result => {
    if (result === null) concurrencyLimit = 1;
    activeCount--;
    sendNext();
  });
  await whenAnswered;
}

async function send(
  { logType, authKey, timeoutMs }: ReportKind,
  record: Record<string, unknown>,
  outcome: OutcomeCallbacks,
): Promise<void> {
  try {
    const answer = await netRequest(`${apis.BATCH}?logType=${logType}&authKey=${authKey}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(record),
      timeout: timeoutMs,
    });
    concurrencyLimit = MAX_CONCURRENCY;
    const text = await answer.text();
    if (answer.ok) outcome.onSuccess(text);
    else outcome.onRefusal(text);
  } catch (error) {
    concurrencyLimit = 1;
    outcome.onFailure(error);
  }
}
