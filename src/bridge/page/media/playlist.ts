/** The pieces of a recording that lies on the disk, as its playlist names them. */

export interface Piece {
  /** Empty where nobody knows it. */
  address: string;
  /** Seconds from the start of the recording. */
  start: number;
  end: number;
}

export const isLocalPath = (place: string): boolean => /^([a-z]:)?[\\/]/i.test(place);

/** While a player holds the last playlist that was made playable, the client gives the next one a name without an ending. */
export const isLocalPlaylist = (place: string): boolean =>
  isLocalPath(place) && (place.endsWith('.m3u8') || !/\.\w+$/.test(place));

/** Of a path on any system. */
export function fileAddress(path: string): string {
  const address = encodeURI(path.replaceAll('\\', '/').replace(/^\//, ''));
  return `file:///${address.replace(/[?#]/g, encodeURIComponent)}`;
}

/** The client stores playlists in this form. */
const decoded = (text: string): string => {
  if (text.trimStart().startsWith('#')) return text;
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(text), letter => letter.charCodeAt(0)));
  } catch {
    return '';
  }
};

/** Segments are named by their paths on the disk, or lie beside the playlist. */
export function readPlaylist(stored: string, path: string): Piece[] {
  const text = decoded(stored);
  const folder = path.replace(/[^\\/]*$/, '');
  const pieces: Piece[] = [];
  let start = 0;
  let length = 0;
  for (const line of text.split('\n').map(one => one.trim())) {
    const told = /^#EXTINF:([\d.]+)/.exec(line);
    if (told) length = Number(told[1]);
    if (!line || line.startsWith('#') || length <= 0) continue;
    const address = fileAddress(isLocalPath(line) ? line : folder + line);
    pieces.push({ address, start, end: start + length });
    start += length;
    length = 0;
  }
  // A playlist that was cut off: more would follow, and the lesson isn't over with what it names.
  if (pieces.length > 0 && !text.includes('#EXT-X-ENDLIST'))
    pieces.push({ address: '', start, end: start + 1 });
  return pieces;
}
