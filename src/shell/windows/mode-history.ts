import type { WindowMode } from './host';

type ModeEvent =
  'minimize' | 'restore' | 'maximize' | 'unmaximize' | 'enter-full-screen' | 'leave-full-screen';

/** A window's mode, and the mode to which it returns from there. */
export class ModeHistory {
  private beforeMinimized: WindowMode = 'normal';
  private wasMaximized = false;
  /** Full screen because a page has asked for it. */
  isFullScreenByPage = false;

  constructor(public current: WindowMode) {}

  /** The mode that the window has, or will have when it is no longer minimised. */
  get unminimized(): WindowMode {
    return this.current === 'minimized' ? this.beforeMinimized : this.current;
  }

  /** The mode to which `restore` leads. */
  get restoredMode(): WindowMode {
    if (this.current === 'minimized') return this.beforeMinimized;
    return this.current === 'fullscreen' && this.wasMaximized ? 'maximized' : 'normal';
  }

  /**
   * Takes up a new mode and returns the events to announce. Full screen that the client hasn't asked for comes from a
   * page, unless the window returns to it from being minimised.
   */
  enter(mode: WindowMode, isByClient: boolean): ModeEvent[] {
    const oldMode = this.current;
    if (mode === oldMode) return [];
    this.current = mode;
    if (mode === 'minimized') this.beforeMinimized = oldMode;
    else if (oldMode !== 'minimized') {
      this.isFullScreenByPage = mode === 'fullscreen' && !isByClient;
      if (mode === 'fullscreen') this.wasMaximized = oldMode === 'maximized';
    }
    return listEventsBetween(oldMode, mode);
  }
}

function listEventsBetween(before: WindowMode, after: WindowMode): ModeEvent[] {
  const events: ModeEvent[] = [];
  if (before === 'minimized') events.push('restore');
  if (before === 'fullscreen') events.push('leave-full-screen');
  if (before === 'maximized' && after !== 'minimized') events.push('unmaximize');
  if (after === 'minimized') events.push('minimize');
  if (after === 'maximized' && before !== 'minimized') events.push('maximize');
  if (after === 'fullscreen') events.push('enter-full-screen');
  return events;
}
