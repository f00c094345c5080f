/** The pieces of a recording that lies on the disk, as its playlist names them. */

export interface Piece {
  /** Empty for the missing end of a playlist that was cut off. */
  address: string;
  /** Seconds from the start of the recording. */
  start: number;
  end: number;
}

export const isLocalPath = (place: string): boolean => /^([a-z]:)?[\\/]/i.test(place);

/** The name may have no ending: the client gives a playlist such a name while a player still has the last one open. */
export const isLocalPlaylist = (place: string): boolean =>
  isLocalPath(place) && (place.endsWith('.m3u8') || !/\.\w+$/.test(place));

/** The file URL of a path from any operating system. The path of a network share begins with its computer. */
export function fileAddress(path: string): string {
  const address = encodeURI(path.replaceAll('\\', '/')).replace(/[?#]/g, encodeURIComponent);
  return address.startsWith('//') ? `file:${address}` : `file:///${address.replace(/^\//, '')}`;
}

/** Decodes a playlist, which the client stores as Base64 text. */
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
  // The playlist was cut off. Add a piece that can't be read, so that the lesson doesn't seem complete.
  if (pieces.length > 0 && !text.includes('#EXT-X-ENDLIST'))
    pieces.push({ address: '', start, end: start + 1 });
  return pieces;
}
