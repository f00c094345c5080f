/** What the foundation needs of the layers above it. */
export interface BaseNeighbours {
  /** `apmTool._log2APMV2`: takes the points of request tracking. */
  log2APMV2(point: Record<string, unknown>): void;
  /** Whether courseware may write this entry of the store. */
  isLessonsEntry(key: string): boolean;
}

export const neighbours: BaseNeighbours = {
  log2APMV2: () => {},
  isLessonsEntry: () => true,
};

export function connectBase(given: Partial<BaseNeighbours>): void {
  Object.assign(neighbours, given);
}
