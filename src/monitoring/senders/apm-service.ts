import { APM } from '../../base/log/logger';
import { maskSecretsInAddresses } from '../../base/log/mask-secrets';
import { reasonOfFailedFetch } from '../../base/tools/failures';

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
  private currentFlush: Promise<void> | undefined;

  /** `post` returns whether the service has taken the text. */
  constructor(private readonly post: (body: string, timeoutMs: number) => Promise<boolean>) {}

  /**
   * Begins to send points, also those from before this call: at the given interval, or every second in "debugger"
   * mode.
   */
  use(setting: Record<string, unknown>, intervalMs: number, mode: 'debugger' | ''): void {
    this.setting = setting;
    clearInterval(this.timer);
    this.timer = setInterval(() => this.flush(), mode === 'debugger' ? 1000 : intervalMs).unref();
  }

  updateGoldConfig(common: Record<string, unknown>): void {
    this.common = { ...this.common, ...common };
  }

  /** Takes one point, as JSON text. It may contain the address of a page for payments, with a token. */
  log(text: string): void {
    this.waitingPoints.push({
      time: Date.now(),
      common: this.common,
      data: JSON.parse(maskSecretsInAddresses(text)),
    });
    if (this.waitingPoints.length > MAX_WAITING) this.waitingPoints.shift();
  }

  /** Never rejects. */
  flush(timeoutMs = TIME_LIMIT_MS): Promise<void> {
    this.currentFlush ??= this.sendAll(timeoutMs).finally(() => {
      this.currentFlush = undefined;
    });
    return this.currentFlush;
  }

  private async sendAll(timeoutMs: number): Promise<void> {
    while (this.setting && this.waitingPoints.length > 0) {
      const points = this.waitingPoints.splice(0, BATCH_SIZE);
      const text = JSON.stringify({ setting: this.setting, points });
      if (await this.post(text, timeoutMs).catch(() => false)) continue;
      this.waitingPoints = [...points, ...this.waitingPoints].slice(-MAX_WAITING);
      return;
    }
  }
}

/** Uses `fetch`, because `netRequest` reports each failed request as a new point. Never rejects. */
export function createPost(address: string): (body: string, timeoutMs: number) => Promise<boolean> {
  /** Why the last batch has failed, so that an outage leaves one line, not one every 30 seconds. */
  let lastFailure: string | number | undefined;
  const logNewFailure = (reason: typeof lastFailure) => {
    if (reason !== undefined && reason !== lastFailure) APM.error('apmElectronBase error', reason);
    lastFailure = reason;
  };
  return async (body, timeoutMs) => {
    try {
      const answer = await fetch(address, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body,
        signal: AbortSignal.timeout(timeoutMs),
      });
      await answer.body?.cancel();
      logNewFailure(answer.ok ? undefined : answer.status);
      // A batch that the service refuses (4xx) counts as sent: it would be refused again, and hold back all later points.
      return answer.status < 500;
    } catch (error) {
      logNewFailure(reasonOfFailedFetch(error));
      return false;
    }
  };
}
