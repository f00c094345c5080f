/**
 * Whether a name is one plain path element, good for a file or folder of its own on every system. Windows shows one that
 * ends with a dot or a blank, but neither opens nor deletes it.
 */
export function isPlainName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    /^[^\\/:*?"<>|\p{Cc}]+$/u.test(name) &&
    !/[. ]$/.test(name) &&
    !isReservedOnWindows(name)
  );
}

/** The name, with "_" for what would lead elsewhere or can't stand in a name. */
export function asPlainName(name: string): string {
  const plain = name.replace(/[\\/:*?"<>|\p{Cc}]/gu, '_').replace(/[. ]+$/, '');
  return isPlainName(plain) ? plain : `_${plain}`;
}

/** Drive letters, streams of a file, and the names that mean a device in every folder. */
export function isReservedOnWindows(element: string): boolean {
  return element.includes(':') || /^(con|prn|aux|nul|com\d|lpt\d)\s*(\..*)?$/i.test(element);
}
