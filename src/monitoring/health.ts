export interface PingResult {
  host: string;
  /** Average echo time in milliseconds; 0 when it was not told. */
  time: number;
  /** Per cent; 0 when it was not told. */
  lost: number;
  success: boolean;
}

export class HealthService {
  async ping(host: string): Promise<PingResult> {
    return { host, time: 0, lost: 0, success: false };
  }
  async tracert(_host: string): Promise<string> {
    return '';
  }
  /** Takes a record, its JSON text, or a list that begins with one of these. */
  async healthLog(_pageData: unknown): Promise<void> {}
}

export const healthInstance = new HealthService();

export class BaseCheckWork {
  /** Whether the client is online; reports the answer. */
  async init(): Promise<boolean> {
    return this.checkHttpStatus();
  }
  async checkHttpStatus(): Promise<boolean> {
    return true;
  }
}

export const baseCheckWork = new BaseCheckWork();
