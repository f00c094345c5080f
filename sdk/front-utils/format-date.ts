const LETTERS = [
  ['M', (date: Date) => date.getMonth() + 1],
  ['d', (date: Date) => date.getDate()],
  ['h', (date: Date) => date.getHours()],
  ['m', (date: Date) => date.getMinutes()],
  ['s', (date: Date) => date.getSeconds()],
] as const;

/** "yyyy-MM-dd hh:mm:ss", in local time. Only the first run of each letter counts; a single one leaves out the zero. */
export function formatDate(given: Date | number, format: string): string {
  const date = new Date(given);
  const year = String(date.getFullYear());
  const dated = format.replace(/y+/, run => year.slice(-run.length));
  return LETTERS.reduce(
    (text, [letter, read]) =>
      text.replace(new RegExp(`${letter}+`), run =>
        String(read(date)).padStart(Math.min(run.length, 2), '0'),
      ),
    dated,
  );
}
