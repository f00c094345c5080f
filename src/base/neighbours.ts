/** What the foundation needs of the layers above it. */
export interface BaseNeighbours {
  /** `apmTool._log2APMV2`: takes the points of request tracking. */
  log2APMV2(point: Record<string, unknown>): void;
}

export const neighbours: BaseNeighbours = {
  log2APMV2: () => {},
};

export function connectBase(given: BaseNeighbours): void {
  Object.assign(neighbours, given);
}
