/** The ways out of a class that runs: each of its pages tidies up first. */
import { RoomViewEvent } from '../../pages/room/vocabulary/view-events';
import { leaveRoom, type RoomClient, roomClient } from './hosts';

/** A page that has died never tells that it is done, and nobody waits for it longer than this. Milliseconds. */
const PATIENCE = 2000;

export function leaveClass(): void {
  roomClient?.invokeEmitOn.emit(RoomViewEvent.classRoomBeforeDestroy, { autoClose: true, trigger: '' });
  // An older classroom has no other pages.
  setTimeout(leaveRoom, roomClient ? PATIENCE : 0);
}

/** The lesson goes on in another room. */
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
