import { expect, test } from 'vitest';
import type { WindowMode } from './host';
import { WindowModes } from './window-modes';

test.each<[modes: string, events: string, previous: WindowMode, isFilledByPage: boolean]>([
  ['normal maximized', 'maximize', 'normal', false],
  ['normal fullscreen', 'enter-full-screen', 'normal', true],
  ['normal fullscreen normal', 'leave-full-screen', 'normal', false],
  ['maximized minimized', 'minimize', 'maximized', false],
  ['maximized minimized maximized', 'restore', 'normal', false],
  ['maximized fullscreen', 'unmaximize enter-full-screen', 'maximized', true],
  ['maximized fullscreen maximized', 'leave-full-screen maximize', 'normal', false],
  ['maximized fullscreen minimized', 'leave-full-screen minimize', 'fullscreen', true],
  ['maximized fullscreen minimized fullscreen', 'restore enter-full-screen', 'maximized', true],
  ['fullscreen minimized fullscreen', 'restore enter-full-screen', 'normal', false],
  ['maximized minimized fullscreen', 'restore enter-full-screen', 'maximized', true],
])(
  'a window whose mode changes without being asked to by the client: %s',
  (modes, events, previous, isFilledByPage) => {
    const [first, ...others] = modes.split(' ') as WindowMode[];
    const windowModes = new WindowModes(first!);
    const lastEvents = others.map(mode => windowModes.enter(mode, 'page')).at(-1);
    expect([lastEvents, windowModes.restoredMode, windowModes.fullScreenFor === 'page']).toEqual([
      events.split(' '),
      previous,
      isFilledByPage,
    ]);
  },
);
