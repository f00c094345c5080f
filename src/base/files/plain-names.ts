/**
 * Letters of the longest path that any system opens. A longer one is refused before it is resolved: that can take Node
 * minutes for a megabyte, and no page is answered meanwhile.
 */
export const MAX_PATH_LENGTH = 32_767;
/** Letters of the longest name that any system gives to a file or folder. */
export const MAX_NAME_LENGTH = 255;

/**
 * Whether a part of the path is longer than any name may be. On Windows, `mkdir` with the option `recursive` never ends
 * for such a path, and its synchronous form stops the client.
 */
export const hasTooLongName = (path: string): boolean =>
  path.split(/[\\/]/).some(name => name.length > MAX_NAME_LENGTH);

/**
 * Whether a name is a single path element that every system accepts for a file or folder. A name that ends with a dot
 * or a blank is refused, because Windows can neither open nor delete such an entry.
 */
export function isPlainName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    name.length <= MAX_NAME_LENGTH &&
    /^[^\\/:*?"<>|\p{Cc}]+$/u.test(name) &&
    !/[. ]$/.test(name) &&
    !isReservedOnWindows(name)
  );
}

/** The name, with "_" in place of all characters that `isPlainName` refuses. */
export function asPlainName(name: string): string {
  const plainName = name
    .slice(0, MAX_NAME_LENGTH - 1)
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
    .replace(/[. ]+$/, '');
  return isPlainName(plainName) ? plainName : `_${plainName}`;
}

/** Drive letters, streams of a file, and the names that mean a device in every folder. */
export function isReservedOnWindows(element: string): boolean {
  return element.includes(':') || /^(con|prn|aux|nul|com\d|lpt\d)\s*(\..*)?$/i.test(element);
}
