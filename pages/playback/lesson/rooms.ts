/** A lesson may have been recorded in several rooms: the lecturer's, and those of tutors before and after that. */
import type { PlaybackDownloadItem } from '../../downloads/lessons';

export interface Room {
  liveRoomId: number;
  /** 1 the lecturer's, 2 and 3 of tutors. */
  liveStage?: number;
  liveRoomName?: string;
  /** The recording. */
  path?: string;
  /** Its place in the lesson. */
  rank?: number;
}

/** The `liveStage` of the lecturer's room. */
export const LECTURER_STAGE = 1;
const RANKS: Readonly<Record<number, number>> = { 2: 1, 1: 2, 3: 3 };

const isOnline = (address = '') => /^https?:/.test(address);

/** In the order of the lesson; what has no place in it comes last. */
export function sortPlayback(files: readonly Room[]): Room[] {
  const rankOf = ({ rank = Number.POSITIVE_INFINITY }: Room) => rank;
  return files
    .map(room => ({ ...room, liveRoomId: Number(room.liveRoomId), rank: RANKS[room.liveStage ?? 0] }))
    .sort((a, b) => (rankOf(a) === rankOf(b) ? 0 : rankOf(a) - rankOf(b)));
}

/** The rooms, and the one to begin with: the first of `preferredIds` that the lesson has, or else the lecturer's. */
export function getOffLinePlaybackInfo(
  { files, liveRoomId, path }: Partial<PlaybackDownloadItem>,
  preferredIds: readonly unknown[],
): { rooms: Room[]; firstRoom: Room } {
  // Only rooms whose film is where the lesson's is, on this disk or online. A lesson may have been downloaded as one
  // film, while its rooms still have web addresses.
  const storedRooms = Array.isArray(files)
    ? (files as Room[]).filter(room => room?.path && isOnline(room.path) === isOnline(path))
    : [];
  if (storedRooms.length === 0) {
    const onlyRoom = { liveRoomId: Number(liveRoomId ?? 0), path };
    return { rooms: [onlyRoom], firstRoom: onlyRoom };
  }
  const rooms = sortPlayback(storedRooms);
  const preferredRooms = preferredIds.map(id => rooms.find(room => String(room.liveRoomId) === String(id)));
  const firstRoom =
    preferredRooms.find(Boolean) ??
    rooms.find(({ liveStage }) => liveStage === LECTURER_STAGE) ??
    rooms.find(room => room.liveRoomId === Number(storedRooms[0]!.liveRoomId))!;
  return { rooms, firstRoom };
}
