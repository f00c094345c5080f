import { APM } from '../../base/log/logger';
import { maskedAddresses } from '../../base/log/masked';
import { fetchFailure } from '../../base/tools/failures';

interface WaitingPoint {
  time: number;
  /** The common arguments when the point was made, so that a later sign-in doesn't change its user. */
  common: Record<string, unknown>;
  data: unknown;
}

const BATCH_SIZE = 200;
/** Number of points that are kept while the service can't be reached. The oldest are dropped first. */
const MAX_WAITING = 1000;
const TIME_LIMIT_MS = 10_000;

/** Collects points and sends them to the APM service together, each batch again until it has arrived. */
export class ApmService {
  private setting: Record<string, unknown> | undefined;
  private common: Record<string, unknown> = {};
  private waitingPoints: WaitingPoint[] = [];
  private timer: NodeJS.Timeout | undefined;
  private sending: Promise<void> | undefined;

  /** `post` returns whether the service has taken the text. */
  constructor(private readonly post: (body: string, timeout: number) => Promise<boolean>) {}

  /**
   * Begins to send points, also those from before this call: every `interval` milliseconds, or every second in
   * "debugger" mode.
   */
  use(setting: Record<string, unknown>, interval: number, mode: 'debugger' | ''): void {
    this.setting = setting;
    clearInterval(this.timer);
    this.timer = setInterval(() => this.flush(), mode === 'debugger' ? 1000 : interval).unref();
  }

  updateGoldConfig(common: Record<string, unknown>): void {
    this.common = { ...this.common, ...common };
  }

  /** Takes one point, as JSON text. It may contain the address of a page for payments, with a token. */
  log(text: string): void {
    this.waitingPoints.push({
      time: Date.now(),
      common: this.common,
      data: JSON.parse(maskedAddresses(text)),
    });
    if (this.waitingPoints.length > MAX_WAITING) this.waitingPoints.shift();
  }

  /** Never rejects. */
  flush(timeout = TIME_LIMIT_MS): Promise<void> {
    this.sending ??= this.sendAll(timeout).finally(() => {
      this.sending = undefined;
    });
    return this.sending;
  }

  private async sendAll(timeout: number): Promise<void> {
    while (this.setting && this.waitingPoints.length > 0) {
      const points = this.waitingPoints.splice(0, BATCH_SIZE);
      const text = JSON.stringify({ setting: this.setting, points });
      if (await this.post(text, timeout).catch(() => false)) continue;
      this.waitingPoints = [...points, ...this.waitingPoints].slice(-MAX_WAITING);
      return;
    }
  }
}

/** Uses `fetch`, because `netRequest` reports each failed request as a new point. Never rejects. */
export function postTo(address: string): (body: string, timeout: number) => Promise<boolean> {
  /** Why the last batch has failed, so that an outage leaves one line, not one every 30 seconds. */
  let failure: string | number | undefined;
  const logNewFailure = (reason: typeof failure) => {
    if (reason !== undefined && reason !== failure) APM.error('apmElectronBase error', reason);
    failure = reason;
  };
  return async (body, timeout) => {
    try {
      const answer = await fetch(address, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body,
        signal: AbortSignal.timeout(timeout),
      });
      await answer.body?.cancel();
      logNewFailure(answer.ok ? undefined : answer.status);
      // A batch that the service refuses (4xx) counts as sent: it would be refused again, and hold back all later points.
      return answer.status < 500;
    } catch (error) {
      logNewFailure(fetchFailure(error));
      return false;
    }
  };
}
