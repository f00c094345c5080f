/** The segments of a recording that lies on the disk, as its playlist names them. */

export interface Segment {
  /** Empty for the missing end of a playlist that was cut off. */
  address: string;
  /** Seconds from the start of the recording. */
  start: number;
  end: number;
}

export const isLocalPath = (path: string): boolean => /^([a-z]:)?[\\/]/i.test(path);

/** The name may have no ending: the client gives a playlist such a name while a player still has the last one open. */
export const isLocalPlaylist = (path: string): boolean =>
  isLocalPath(path) && (path.endsWith('.m3u8') || !/\.\w+$/.test(path));

/** The file URL of a path from any operating system. The path of a network share begins with its computer. */
export function toFileUrl(path: string): string {
  const address = encodeURI(path.replaceAll('\\', '/')).replace(/[?#]/g, encodeURIComponent);
  return address.startsWith('//') ? `file:${address}` : `file:///${address.replace(/^\//, '')}`;
}

/** Decodes a playlist, which the client stores as Base64 text. */
const decodePlaylist = (text: string): string => {
  if (text.trimStart().startsWith('#')) return text;
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(text), letter => letter.charCodeAt(0)));
  } catch {
    return '';
  }
};

/** Segments are named by their paths on the disk, or lie beside the playlist. */
export function readPlaylist(storedText: string, path: string): Segment[] {
  const text = decodePlaylist(storedText);
  const folder = path.replace(/[^\\/]*$/, '');
  const segments: Segment[] = [];
  let start = 0;
  let duration = 0;
  for (const line of text.split('\n').map(rawLine => rawLine.trim())) {
    const durationMatch = /^#EXTINF:([\d.]+)/.exec(line);
    if (durationMatch) duration = Number(durationMatch[1]);
    if (!line || line.startsWith('#') || duration <= 0) continue;
    const address = toFileUrl(isLocalPath(line) ? line : folder + line);
    segments.push({ address, start, end: start + duration });
    start += duration;
    duration = 0;
  }
  // The playlist was cut off. Add a segment that can't be read, so that the lesson doesn't seem complete.
  if (segments.length > 0 && !text.includes('#EXT-X-ENDLIST'))
    segments.push({ address: '', start, end: start + 1 });
  return segments;
}
