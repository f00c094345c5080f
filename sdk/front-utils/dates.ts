/** "1小时2分钟5秒", or "1′2′5″" with another type. What is 0 is left out. */
export function formatDuration(duration: number | string, { formatType = 'text' } = {}): string {
  const seconds = typeof duration === 'string' ? Number.parseInt(duration, 10) : duration;
  const units = formatType === 'text' ? ['小时', '分钟', '秒'] : ['′', '′', '″'];
  const parts = [seconds / 3600, (seconds % 3600) / 60, seconds % 60].map(Math.trunc);
  return parts.map((part, index) => (part ? `${part}${units[index]}` : '')).join('');
}

const UNITS_MS = { ms: 1, s: 1000, m: 60_000, h: 3_600_000, d: 86_400_000 };

export function getTimeIntervalCount(
  start: number | string,
  end: number | string,
  unit: keyof typeof UNITS_MS = 'ms',
): number {
  const [from, to] = [start, end].map(time => (typeof time === 'string' ? Number.parseInt(time, 10) : time));
  return Math.floor((to! - from!) / UNITS_MS[unit]);
}
