/** The ways out of a class that runs: each of its pages tidies up first. */
import { RoomViewEvent } from '../../pages/room/vocabulary/view-events';
import { leaveRoom, type RoomClient, roomClient } from './hosts';

/** How long to wait until all pages have tidied up: a page that has died never says so. Milliseconds. */
const PATIENCE = 2000;

export function leaveClass(): void {
  roomClient?.invokeEmitOn.emit(RoomViewEvent.classRoomBeforeDestroy, { autoClose: true, trigger: '' });
  // An older classroom (without `roomClient`) has no other pages to wait for.
  setTimeout(leaveRoom, roomClient ? PATIENCE : 0);
}

/** For a lesson that goes on in another room: calls `go` when the pages have tidied up. */
export function changeRoom({ invokeEmitOn }: RoomClient, go: () => void): void {
  const goOnce = () => {
    clearTimeout(timer);
    stopWaiting();
    go();
  };
  const timer = setTimeout(goOnce, PATIENCE);
  const stopWaiting = invokeEmitOn.on(RoomViewEvent.canGoClassRoom, goOnce);
  invokeEmitOn.emit(RoomViewEvent.classRoomBeforeDestroy, { autoClose: false, trigger: 'room-change' });
}
