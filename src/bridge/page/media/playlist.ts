/** The pieces of a recording that lies on the disk, as its playlist names them. */

export interface Piece {
  /** Empty where nobody knows it. */
  address: string;
  /** Seconds from the start of the recording. */
  start: number;
  end: number;
}

export const isLocalPath = (place: string): boolean => /^([a-z]:)?[\\/]/i.test(place);

/** The client writes playable playlists, and one that was in use may have left its successor a name without an ending. */
export const isLocalPlaylist = (place: string): boolean =>
  isLocalPath(place) && (place.endsWith('.m3u8') || !/\.\w+$/.test(place));

/** Of a path on any system. */
export function fileAddress(path: string): string {
  const address = encodeURI(path.replaceAll('\\', '/').replace(/^\//, ''));
  return `file:///${address.replace(/[?#]/g, encodeURIComponent)}`;
}

/** Segments are named by their paths on the disk. */
export function readPlaylist(text: string): Piece[] {
  const pieces: Piece[] = [];
  let start = 0;
  let length = 0;
  for (const line of text.split('\n').map(one => one.trim())) {
    const told = /^#EXTINF:([\d.]+)/.exec(line);
    if (told) length = Number(told[1]);
    if (!line || line.startsWith('#') || length <= 0) continue;
    pieces.push({ address: fileAddress(line), start, end: start + length });
    start += length;
    length = 0;
  }
  // A playlist that was cut off: more would follow, and the lesson isn't over with what it names.
  if (pieces.length > 0 && !text.includes('#EXT-X-ENDLIST'))
    pieces.push({ address: '', start, end: start + 1 });
  return pieces;
}
