/** Texts of HLS playlists: their names, their lines, and the form in which they are stored. */
import { basename } from 'node:path';
import { isPlainName } from '../../base/files/plain-names';
import { OfflineLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';

const PLAYLIST_EXTENSION = '.m3u8';
const SEGMENT_EXTENSION = '.ts';
const PLAYLIST_HEADER = '#EXTM3U';

interface Playlist {
  content: string;
  filename: string;
}

/** Playlists are stored as Base64 text, so that other players don't recognise them. */
const m3u8Encode = ({ content }: Playlist): string => Buffer.from(content).toString('base64');
const m3u8Decode = ({ content }: Playlist): string => Buffer.from(content, 'base64').toString();

/** Text of a playlist, as the service delivers it or as this client has stored it. Empty when it is neither. */
export function decodeM3u8(playlist: Playlist): string {
  if (playlist.content.trimStart().startsWith(PLAYLIST_HEADER)) return playlist.content;
  try {
    const text = m3u8Decode(playlist);
    return text.trimStart().startsWith(PLAYLIST_HEADER) ? text : '';
  } catch (error) {
    OfflineLog.error('try decodeM3u8 failed:', error);
    return '';
  }
}

export function encodeM3u8(playlist: Playlist): string {
  try {
    return m3u8Encode(playlist);
  } catch (error) {
    OfflineLog.error(`try encoding M3u8 failed: ${messageOf(error)}`);
    return '';
  }
}

/** Empty for an address that names no playlist, or one that is no plain file name. */
export function getM3U8FileNameFromURL(url: string): string {
  const [path] = decodeAddress(url).split(PLAYLIST_EXTENSION);
  const start = Math.max(path!.lastIndexOf('/'), path!.lastIndexOf('\\'));
  return start < 0 ? '' : plainNameOrEmpty(`${path!.slice(start + 1)}${PLAYLIST_EXTENSION}`);
}

/** An address that isn't in UTF-8 keeps its escapes. */
function decodeAddress(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** File name of a playlist on this computer. A "%" in its path is an ordinary character, unlike in an address. */
export const playlistNameOfPath = (path: string): string =>
  path.includes(PLAYLIST_EXTENSION) ? basename(path.replaceAll('\\', '/')) : '';

export const getTsList = (text: string): string[] => text.split('\n').filter(isSegment);

export const replaceTSList = (text: string, replace: (line: string) => string): string =>
  text.split('\n').map(replace).join('\n');

/** Tags begin with "#". One may hold ".ts" too, for example in the segment's title. */
export const isSegment = (line: string) => !line.startsWith('#') && line.includes(SEGMENT_EXTENSION);

/** The file that a segment line names: the part of its path with the ending. Empty when that is no plain name. */
export function segmentNameOf(line: string): string {
  const address = line.trim();
  const path = URL.canParse(address) ? new URL(address).pathname : address.split(/[?#]/, 1)[0]!;
  return plainNameOrEmpty(path.split('/').find(isSegment) ?? '');
}

/**
 * The file of each segment line. Where two addresses end in the same name, the later file gets its place in the list as
 * a prefix. Undefined if a line names no file.
 */
export function chooseSegmentFileNames(text: string): Map<string, string> | undefined {
  const fileNames = new Map<string, string>();
  const takenNames = new Set<string>();
  for (const [index, line] of getTsList(text).entries()) {
    if (fileNames.has(line)) continue;
    let name = segmentNameOf(line);
    if (!name) return undefined;
    // Compared without regard to case, as on most disks.
    while (takenNames.has(name.toLowerCase())) name = `${index}-${name}`;
    takenNames.add(name.toLowerCase());
    fileNames.set(line, name);
  }
  return fileNames;
}

const plainNameOrEmpty = (name: string) => (isPlainName(name) ? name : '');
