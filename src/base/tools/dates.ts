const toTwoDigits = (value: number) => String(value).padStart(2, '0');

/** Local date and time; by default "2026-03-01 08:15:02". An absent date is now. */
export function dateFormat(date?: Date | number | string | null, format = 'YYYY-MM-DD HH:mm:ss'): string {
  const time = new Date(date ?? Date.now());
  const parts: Record<string, string> = {
    YYYY: String(time.getFullYear()),
    MM: toTwoDigits(time.getMonth() + 1),
    DD: toTwoDigits(time.getDate()),
    HH: toTwoDigits(time.getHours()),
    mm: toTwoDigits(time.getMinutes()),
    ss: toTwoDigits(time.getSeconds()),
  };
  return format.replace(/YYYY|MM|DD|HH|mm|ss/g, name => parts[name]!);
}

/** The beginning of log file names: "2026-03-01-081502". */
export const logDateFormat = (timestamp?: number) =>
  dateFormat(Number(timestamp) || Date.now(), 'YYYY-MM-DD-HHmmss');
