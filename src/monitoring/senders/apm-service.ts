import { messageOf } from '../../base/tools/failures';

interface WaitingPoint {
  time: number;
  /** The common arguments of that moment: a later sign-in does not change whose point it was. */
  common: Record<string, unknown>;
  data: unknown;
}

const BATCH = 200;
/** What is kept while the service can't be reached; the oldest go first. */
const MAX_WAITING = 1000;
const TIME_LIMIT = 10_000;

/** Collects points and sends them to the APM service together, each batch again until it has arrived. */
export class ApmService {
  private setting: Record<string, unknown> | undefined;
  private common: Record<string, unknown> = {};
  private waiting: WaitingPoint[] = [];
  private timer: NodeJS.Timeout | undefined;
  private sending: Promise<void> | undefined;

  /** `post` answers whether the service has taken the text. */
  constructor(private readonly post: (body: string, timeout: number) => Promise<boolean>) {}

  /** Points wait until this is called, then for at most `interval` milliseconds; not at all in "debugger" mode. */
  use(setting: Record<string, unknown>, interval: number, mode: 'debugger' | ''): void {
    this.setting = setting;
    clearInterval(this.timer);
    this.timer = setInterval(() => this.flush(), mode === 'debugger' ? 1000 : interval).unref();
  }

  updateGoldConfig(common: Record<string, unknown>): void {
    this.common = { ...this.common, ...common };
  }

  /** Takes one point, as JSON text. */
  log(text: string): void {
    this.waiting.push({ time: Date.now(), common: this.common, data: JSON.parse(text) });
    if (this.waiting.length > MAX_WAITING) this.waiting.shift();
  }

  /** Never rejects. */
  flush(timeout = TIME_LIMIT): Promise<void> {
    this.sending ??= this.sendAll(timeout).finally(() => {
      this.sending = undefined;
    });
    return this.sending;
  }

  private async sendAll(timeout: number): Promise<void> {
    while (this.setting && this.waiting.length > 0) {
      const points = this.waiting.splice(0, BATCH);
      if (await this.send(points, timeout)) continue;
      this.waiting = [...points, ...this.waiting].slice(-MAX_WAITING);
      return;
    }
  }

  private async send(points: WaitingPoint[], timeout: number): Promise<boolean> {
    try {
      return await this.post(JSON.stringify({ setting: this.setting, points }), timeout);
    } catch (error) {
      console.log('APM service:', messageOf(error));
      return false;
    }
  }
}

/** By `fetch`, since a request that `netRequest` sees fail becomes a point itself. */
export function postTo(address: string): (body: string, timeout: number) => Promise<boolean> {
  return async (body, timeout) => {
    const answer = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      signal: AbortSignal.timeout(timeout),
    });
    await answer.body?.cancel();
    // What the service refuses (4xx) would be refused again, and hold back all later points.
    return answer.status < 500;
  };
}
