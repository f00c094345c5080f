/** What the pages with downloaded lessons keep for each other, in the storage that they share. */
import { parseJson } from '../../src/vocabulary/parse-json';
import type { PlaybackDownloadItem } from './lessons';

/** Seconds. */
interface PlayRecord {
  played: number;
  totalTime: number;
  /** The student. Older clients haven't stored it. */
  uid?: number | string;
}

interface StoredLists {
  /** By student: downloads that a page has started, until the client tells of them. */
  download_loading_list: Record<string, PlaybackDownloadItem[]>;
  /** By lesson, or by lesson and room: how far the student has come, and how long it is. */
  vod_player_record_list: Record<string, PlayRecord>;
  /** The lesson that was opened last. */
  current_playback_cache: Partial<PlaybackDownloadItem>;
  /** By lesson and "last": the room that the student has opened last. */
  last_live_room_id_list: Record<string, number | string>;
  /** By "tips-" and lesson. If the key exists, the student has seen the tip about the lesson's other rooms. */
  LESSON_TIPS: Record<string, boolean>;
}
export type PlayRecords = StoredLists['vod_player_record_list'];

/** False for the record of a brother or sister who uses the same computer. */
export const isRecordOf = (studentId: PlayRecord['uid'], { uid }: PlayRecord): boolean =>
  studentId === undefined || uid === undefined || String(studentId) === String(uid);

export function getLocalItem<Key extends keyof StoredLists>(key: Key): StoredLists[Key] {
  // A page that can't read one of its lists still shows what the client knows.
  return parseJson(localStorage.getItem(key), {}, error => console.error('unreadable', key, error)) ?? {};
}

export function setLocalItem<Key extends keyof StoredLists>(key: Key, value: StoredLists[Key]): void {
  localStorage.setItem(key, JSON.stringify(value));
}
