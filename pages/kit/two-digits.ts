/** A part of a time or a date, with its leading zero. What is behind the point doesn't count. */
export const twoDigits = (value: number): string => String(Math.floor(value)).padStart(2, '0');
