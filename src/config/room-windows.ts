import { release } from 'node:os';
import type { WindowOptions as ShellWindowOptions } from '../shell/types';
import { runtimeConfig } from './runtime';

/** Windows 7 paints see-through windows black. */
const isWindows7 = process.platform === 'win32' && release().startsWith('6.1');

/** Size of a window that doesn't fill the screen. Pages of the service are designed for it. */
export const NORMAL_SIZE = { width: 1070, height: 680 } as const;

/**
 * Background of a room's window until its page is drawn. It is dark like the rooms, so that opening one doesn't flash.
 */
export const ROOM_COLOR = '#1f6168';

/** The window of a class or of a downloaded lesson. */
export const RoomWindowOptions: ShellWindowOptions = {
  width: 1024,
  height: 768,
  transparent: true,
  frame: false,
  fullscreen: true,
  backgroundColor: isWindows7 ? '#8372FF' : '#00000000',
  resizable: false,
  movable: false,
  title: runtimeConfig.appTitle,
};

/** The window of a room with its screen split in three. */
export const SanLiveWindowOptions: ShellWindowOptions = {
  frame: false,
  movable: false,
  resizable: true,
  show: false,
  title: runtimeConfig.appTitle,
};
