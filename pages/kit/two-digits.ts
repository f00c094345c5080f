/** Formats a part of a time or date with a leading zero. Fractions are cut off. */
export const twoDigits = (value: number): string => String(Math.floor(value)).padStart(2, '0');
