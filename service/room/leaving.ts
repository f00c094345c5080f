/** The ways out of a class that runs: each of its pages tidies up first. */
import { RoomViewEvent } from '../../pages/room/vocabulary/view-events';
import { leaveRoom, type RoomClient, roomClient } from './hosts';

/** How long to wait until all pages have tidied up: a page that has died never says so. */
const CLEANUP_LIMIT_MS = 2000;

export function leaveClass(): void {
  roomClient?.invokeEmitOn.emit(RoomViewEvent.classRoomBeforeDestroy, { autoClose: true, trigger: '' });
  // An older classroom (without `roomClient`) has no other pages to wait for.
  setTimeout(leaveRoom, roomClient ? CLEANUP_LIMIT_MS : 0);
}

/** For a lesson that goes on in another room: calls `enterNextRoom` when the pages have tidied up. */
export function changeRoom({ invokeEmitOn }: RoomClient, enterNextRoom: () => void): void {
  const enterOnce = () => {
    clearTimeout(timer);
    stopWaiting();
    enterNextRoom();
  };
  const timer = setTimeout(enterOnce, CLEANUP_LIMIT_MS);
  const stopWaiting = invokeEmitOn.on(RoomViewEvent.canGoClassRoom, enterOnce);
  invokeEmitOn.emit(RoomViewEvent.classRoomBeforeDestroy, { autoClose: false, trigger: 'room-change' });
}
