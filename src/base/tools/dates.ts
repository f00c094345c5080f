const twoDigits = (value: number) => String(value).padStart(2, '0');

/** Local date and time; by default "2026-03-01 08:15:02". An absent date is now. */
export function dateFormat(date?: Date | number | string | null, format = 'YYYY-MM-DD HH:mm:ss'): string {
  const time = new Date(date ?? Date.now());
  const parts: Record<string, string> = {
    YYYY: String(time.getFullYear()),
    MM: twoDigits(time.getMonth() + 1),
    DD: twoDigits(time.getDate()),
    HH: twoDigits(time.getHours()),
    mm: twoDigits(time.getMinutes()),
    ss: twoDigits(time.getSeconds()),
  };
  return format.replace(/YYYY|MM|DD|HH|mm|ss/g, name => parts[name]!);
}

/** The beginning of log file names: "2026-03-01-081502". */
export const logDateFormat = (timestamp?: number) =>
  dateFormat(Number(timestamp) || Date.now(), 'YYYY-MM-DD-HHmmss');
