export class SystemHelper {
  /** 0 when the output is muted, else 0 to 100. */
  async getAudioVolume(): Promise<number> {
    return 0;
  }
  async setAudioVolume(_volume?: number): Promise<void> {}
  /** Per cent of the whole system, over one second. */
  async getCpuUsage(): Promise<number> {
    return 0;
  }
}

export const systemHelper = new SystemHelper();
