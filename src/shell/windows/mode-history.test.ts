import { expect, test } from 'vitest';
import type { WindowMode } from './host';
import { ModeHistory } from './mode-history';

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
])(
  'a window whose mode changes without being asked to by the client: %s',
  (modes, events, previous, isFilledByPage) => {
    const [first, ...others] = modes.split(' ') as WindowMode[];
    const history = new ModeHistory(first!);
    const lastEvents = others.map(mode => history.enter(mode, false)).at(-1);
    expect([lastEvents, history.restoredMode, history.isFullScreenByPage]).toEqual([
      events.split(' '),
      previous,
      isFilledByPage,
    ]);
  },
);
