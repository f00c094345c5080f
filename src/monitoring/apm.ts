/** A point of the second generation: its name and free fields. */
export interface APMPointData {
  point: string;
  [field: string]: unknown;
}

export class APMTool {
  /** Always completes with true. */
  async _bootstrap(_info: Record<string, unknown> = {}): Promise<true> {
    return true;
  }
  _updateCommonArgs(_params: Record<string, unknown>): void {}
  _syncCommonArgs(_base: Record<string, unknown>, _pointCommon?: Record<string, unknown>): void {}
  _updatePointCommonData(_params: Record<string, unknown>): void {}
  /** First generation: the record is sent as it is. */
  _log2APM(_record: Record<string, unknown>): void {}
  /** Second generation: every field is sent under the point's name. */
  _log2APMV2(_point: APMPointData): void {}
  _logDayTrackPoint(_point: APMPointData): void {}
  _getDayTrackPoint(_name: string): APMPointData | undefined {
    return undefined;
  }
}

export const apmTool = new APMTool();
