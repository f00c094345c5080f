export interface MetricsReport {
  hi: number;
}
export interface CrashFields {
  cr: number;
  elename?: string;
  eletype?: string;
  eleversion?: number;
  elereason?: string;
}
export interface FlowReport {
  /** A `FlowHookId`. */
  hookid: number;
  name: string;
  /** A `BrowserViewType`, for views without a name of their own. */
  type?: string | number;
  /** Milliseconds that the load took. */
  time?: number;
}

export class PerformanceService {
  startDetection(): void {}
  closeDetection(): void {}
  metricsReport(_params: MetricsReport): void {}
  crashReport(_params: CrashFields): void {}
  bwbvReport(_params: FlowReport): void {}
}

export const performanceInstance = new PerformanceService();
