const LETTERS = [
  ['M', (date: Date) => date.getMonth() + 1],
  ['d', (date: Date) => date.getDate()],
  ['h', (date: Date) => date.getHours()],
  ['m', (date: Date) => date.getMinutes()],
  ['s', (date: Date) => date.getSeconds()],
] as const;

/** "yyyy-MM-dd hh:mm:ss", in local time. Only the first run of each letter counts; a single one leaves out the zero. */
export function formatDate(time: Date | number, format: string): string {
  const date = new Date(time);
  const year = String(date.getFullYear());
  const withYear = format.replace(/y+/, run => year.slice(-run.length));
  return LETTERS.reduce(
    (text, [letter, partOf]) =>
      text.replace(new RegExp(`${letter}+`), run =>
        String(partOf(date)).padStart(Math.min(run.length, 2), '0'),
      ),
    withYear,
  );
}
