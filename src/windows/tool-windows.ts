/**
 * Tells developers' windows from those of the student. Developers' windows may be open at any time, so they are no sign
 * that the student is in a room.
 */
import { windows } from '../shell';
import type { Window } from '../shell/types';

const tools = new WeakSet<Window>();

export const markAsTool = (window: Window): void => void tools.add(window);

/** Home, rooms and what else a student sees. */
export const studentsWindows = (): Window[] => windows.all().filter(window => !tools.has(window));
