/** A press on "play": the client opens the lesson in the room that it belongs to. */
import type { PlaybackDownloadItem } from '../downloads/lessons';
import { setLocalItem } from '../downloads/stored-lists';
import { Toast } from '../kit/page-toast';
import { config } from './config';
import { checkOnline } from './online-check';
import { createRoomRequest } from './room-request';

/** Longer than the check for a network takes. */
const TOAST_LIMIT_MS = 5000;
/** After this time the room covers this page. */
const ROOM_OPENING_MS = 1000;
let isOpening = false;

export async function playLesson(lesson: PlaybackDownloadItem): Promise<void> {
  // A key that is held down presses many times.
  if (isOpening) return;
  isOpening = true;
  const toast = Toast({ msg: '正在打开', icon: 'loading', duration: TOAST_LIMIT_MS });
  const isOnline = await checkOnline();
  setTimeout(() => {
    isOpening = false;
  }, ROOM_OPENING_MS);
  toast.remove();
  setLocalItem('current_playback_cache', lesson);
  config.DacetClient.invokeMethod('GoClassRoom', ...createRoomRequest(lesson, isOnline));
}
