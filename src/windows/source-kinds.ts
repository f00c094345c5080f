const CODE_RANGES = [
  [110, 129],
  [352, 399],
  [400, 419],
  [500, 519],
] as const;

/** Courseware that runs on the game engine. */
export function isCocos(sourceType: number | undefined): boolean {
  return [81, 85, 352].includes(Number(sourceType));
}

/** Opens before the class begins and stays until its end. */
export function isPermanent(sourceType: number | undefined): boolean {
  return [81, 85].includes(Number(sourceType));
}

/** Programming exercises. */
export function isCode(sourceType: number | undefined): boolean {
  return CODE_RANGES.some(([from, to]) => Number(sourceType) >= from && Number(sourceType) <= to);
}
