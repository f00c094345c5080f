/** What the foundation needs of the layers above it. */
export interface BaseNeighbours {
  /** `apmTool._log2APMV2`: takes the points of request tracking. */
  log2APMV2(point: Record<string, unknown>): void;
  /** `grayControl.setInitConfig`: fills the switch cache before anything asks for a switch. */
  setInitConfig(): void;
}

export const neighbours: BaseNeighbours = {
  log2APMV2: () => {},
  setInitConfig: () => {},
};

export function connectBase(given: BaseNeighbours): void {
  Object.assign(neighbours, given);
}
