/**
 * Tells developers' windows from those of the student. Developers' windows may be open at any time, so they are no sign
 * that the student is in a room.
 */
import { windows } from '../shell';
import type { Window } from '../shell/types';

const toolWindows = new WeakSet<Window>();

export const markAsTool = (window: Window): void => void toolWindows.add(window);

/** Home, rooms and what else a student sees. */
export const listStudentsWindows = (): Window[] => windows.all().filter(window => !toolWindows.has(window));
