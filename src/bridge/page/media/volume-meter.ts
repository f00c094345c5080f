/** What the audio thread offers a worklet. */
declare const currentTime: number;
declare function registerProcessor(name: string, processor: unknown): void;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}

/** Tells the page twice a second how loud a microphone is. Runs on the audio thread. */
export function registerVolumeMeter(): void {
  const REPORT_INTERVAL_SECONDS = 0.5;
  const KEPT_SHARE = 0.8;

  class VolumeMeter extends AudioWorkletProcessor {
    private level = 0;
    private reportedAt = currentTime;

    process(inputs: Float32Array[][]): boolean {
      const samples = inputs[0]?.[0];
      if (!samples) return true;
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
      this.level = Math.max(Math.sqrt(power), this.level * KEPT_SHARE);
      if (currentTime - this.reportedAt > REPORT_INTERVAL_SECONDS) {
        this.reportedAt = currentTime;
        this.port.postMessage({ eventType: 'volume', volume: this.level * 100 });
      }
      return true;
    }
  }
  registerProcessor('vumeter', VolumeMeter);
}
