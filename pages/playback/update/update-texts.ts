/** "1、...", one line for each. The service may send null if there are none. */
export const notesOf = (content?: string | null): string[] =>
  (content ?? '')
    .split('-#')
    .filter(Boolean)
    .map((line, index) => `${index + 1}、${line}`);

/** The service has other installers for the oldest systems. */
export function systemOf(userAgent: string): 'xp' | 'win7' {
  const version = /Windows NT (\d+)/.exec(userAgent)?.[1];
  return Number(version ?? 6) < 6 ? 'xp' : 'win7';
}
