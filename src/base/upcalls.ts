/** Functions of higher layers that this folder calls. `app/wiring.ts` passes them in. */
export interface BaseUpcalls {
  /** `apmTool._log2APMV2`: takes the points of request tracking. */
  log2APMV2(point: Record<string, unknown>): void;
  /** Whether a full store drops this entry before the entries of the client itself. */
  isDroppedFirst(key: string): boolean;
}

export const upcalls: BaseUpcalls = {
  log2APMV2: () => {},
  isDroppedFirst: () => true,
};

export function connectBase(functions: Partial<BaseUpcalls>): void {
  Object.assign(upcalls, functions);
}
