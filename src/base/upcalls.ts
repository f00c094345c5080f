/** Functions of higher layers that this folder calls. `app/wiring.ts` passes them in. */
export interface BaseUpcalls {
  /** `apmTool._log2APMV2`: takes the points of request tracking. */
  log2APMV2(point: Record<string, unknown>): void;
  /** Whether courseware may write this entry of the store. */
  isLessonsEntry(key: string): boolean;
}

export const upcalls: BaseUpcalls = {
  log2APMV2: () => {},
  isLessonsEntry: () => true,
};

export function connectBase(given: Partial<BaseUpcalls>): void {
  Object.assign(upcalls, given);
}
