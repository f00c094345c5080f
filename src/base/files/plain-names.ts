/**
 * Letters of the longest path that any system opens. A longer one is refused before it is resolved: that can take Node
 * minutes for a megabyte, and no page is answered meanwhile.
 */
export const LONGEST_PATH = 32_767;

/**
 * Whether a name is a single path element that every system accepts for a file or folder. A name that ends with a dot
 * or a blank is refused, because Windows can neither open nor delete such an entry.
 */
export function isPlainName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    /^[^\\/:*?"<>|\p{Cc}]+$/u.test(name) &&
    !/[. ]$/.test(name) &&
    !isReservedOnWindows(name)
  );
}

/** The name, with "_" in place of all characters that `isPlainName` refuses. */
export function asPlainName(name: string): string {
  const plain = name.replace(/[\\/:*?"<>|\p{Cc}]/gu, '_').replace(/[. ]+$/, '');
  return isPlainName(plain) ? plain : `_${plain}`;
}

/** Drive letters, streams of a file, and the names that mean a device in every folder. */
export function isReservedOnWindows(element: string): boolean {
  return element.includes(':') || /^(con|prn|aux|nul|com\d|lpt\d)\s*(\..*)?$/i.test(element);
}
